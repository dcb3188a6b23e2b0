/*
 * Drives the workspace file requests from a fake page against a real temporary folder, and checks
 * the answers, the bytes on disk and what the followers were told. Before each test the mocks are
 * reset, a new folder gets `a.md` with the text `old`, and the handlers are registered on a new
 * fake runtime. The short helpers below send a request or write behind the application's back, the
 * way another program would. The capability store is shared by all tests, so an address can be
 * resolved to what it grants.
 */
import { closeSync, openSync, writeSync } from 'node:fs';
import { chmod, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getWorkspaceFileVersion } from '#local-api/files/versioned-write.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { FakePage } from '#runtime/fake/fake-page.ts';
import { createFakeRuntime, type FakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { Wire } from '#runtime/port.ts';
import { createLocalFileCapabilityStore } from './addresses/local-file-capabilities.ts';
import { parseLocalFileUrl } from './addresses/local-file-address.ts';
import { registerWorkspaceFileIpcHandlers } from './workspace-file-ipc.ts';

let rootPath: string;
let fake: FakeRuntime;
let page: FakePage;
/**
 * One object plays the watches, the edit review and the Git metadata at once, so a test can
 * inspect or break all of them together.
 */
const followers = {
  noteInternalWrite: vi.fn<() => void>(),
  noteRead: vi.fn<() => void>(),
  noteMove: vi.fn<() => void>(),
  whenTold: vi.fn<() => Promise<void>>(),
  absorb: vi.fn<(rootPath: string, changed: string) => Promise<void>>(),
  holdBack: vi.fn<() => () => void>(),
  invalidateWorkingTree: vi.fn<() => void>(),
};
const files = createLocalFileCapabilityStore();
const convert = vi.fn();

beforeEach(async () => {
  // The followers and `convert` live as long as the module. Without this reset, the followers that
  // throw in one test would still throw in the next, and call counts would add up.
  vi.resetAllMocks();
  rootPath = makeTestFolder();
  await writeFile(path.join(rootPath, 'a.md'), 'old');
  fake = createFakeRuntime();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  registerWorkspaceFileIpcHandlers(fake.runtime.requests, {
    runtime: fake.runtime,
    // Puts the values behind the message id, so a test can look for a file name in a message
    // without a real catalog.
    t: (id, values = {}) => [id, ...Object.values(values)].join(' '),
    // Any root path is answered with the test folder, which is why the requests below carry none.
    authorizeWorkspaceRoot: async () => rootPath,
    localFiles: files,
    followers: {
      mutations: { run: (_, change) => change() },
      watches: followers,
      editReview: followers,
      gitMetadata: followers,
    },
    convertOfficeDocument: convert,
  });
  page = await fake.openPage();
});
afterEach(() => {
  vi.restoreAllMocks();
});

const versionOf = (text: string) => getWorkspaceFileVersion(Buffer.from(text));
const write = (name: string, bytes: string | Buffer) => writeFile(path.join(rootPath, name), bytes);
const save = (request: Wire) => page.request('workspace:write-file', request);
const open = (name: string) => page.request('workspace:open-entry-external', { path: name });
/**
 * Follows the URL back to its capability in the shared store, because scope and snapshot show
 * there and not in the answer to the page. A refused request rejects here unchanged.
 */
const addressOf = async (request: Wire) => {
  const { url } = (await page.request('workspace:get-file-url', request)) as { url: string };
  return files.resolve(parseLocalFileUrl(url)!);
};

// Each row gives a description, the entry's name, what happens to it after the page has read
// `old`, and the part of the answer that matters. Only the conflict brings the new text and its
// version along; the other rows expect just a kind or a code.
test.each<[string, string, () => Promise<unknown>, object]>([
  [
    'text of another program',
    'a.md',
    () => write('a.md', 'theirs'),
    { kind: 'conflict', content: 'theirs', version: versionOf('theirs') },
  ],
  ['what is no text', 'a.md', () => write('a.md', Buffer.from([0, 1])), { kind: 'io' }],
  [
    'a text that has become too long',
    'a.md',
    () => write('a.md', 'a'.repeat(1024 ** 2 + 1)),
    { kind: 'io', code: 'TOO_LARGE_TO_EDIT' },
  ],
  ['another encoding', 'a.md', () => write('a.md', Buffer.from('é', 'latin1')), { kind: 'io' }],
  ['a deleted file', 'a.md', () => rm(path.join(rootPath, 'a.md')), { kind: 'not-found' }],
  ['a folder called "not found"', 'not found', () => mkdir(path.join(rootPath, 'not found')), { kind: 'io' }],
])('a save over %s is answered with what to do', async (_, name, happens, answer) => {
  await happens();
  // Both forms of a save have to be refused alike: the whole text, and a change that replaces
  // characters 0 to 3, which is all of `old`. The first refusal must leave the disk alone, or the
  // second round would meet another state.
  for (const content of ['ours', { from: 0, to: 3, insert: 'ours' }]) {
    const result = await save({ path: name, content, expectedVersion: versionOf('old') });
    expect(result).toMatchObject({ ok: false, ...answer });
  }
  // Announcing a write that never took place could make a follower take the other program's change
  // for the application's own.
  expect(followers.noteInternalWrite).not.toHaveBeenCalled();
});

test('a change of the version that was edited leaves the rest of the file as it is, to the byte', async () => {
  // Holds what a careless round trip would lose: a byte order mark, a CRLF beside a lone CR, a
  // NUL, and a character outside the basic plane.
  const text = '\uFEFFeins\r\n🌷\0é\rzwei';
  await write('a.md', text);
  // Offsets count UTF-16 units, not bytes or characters. The tulip takes two units, so `é` stands
  // at 10 and the change runs from 10 to 11, while in the UTF-8 file it begins at byte 14.
  const change = { from: text.indexOf('é'), to: text.indexOf('é') + 1, insert: '🌱' };
  const edited = text.replace('é', '🌱');
  const saved = await save({ path: 'a.md', content: change, expectedVersion: versionOf(text) });
  expect(saved).toEqual({ ok: true, version: versionOf(edited) });
  expect(await readFile(path.join(rootPath, 'a.md'))).toEqual(Buffer.from(edited));
  // The follower gets the bytes that were replaced as well as the new text.
  const edit = { replaced: Buffer.from(text), text: edited };
  expect(followers.absorb).toHaveBeenCalledWith(rootPath, 'a.md', edit);
  // Offsets mean something only in a known text, so a change without `expectedVersion` is refused.
  // A whole text may come without one, as the next but one test does.
  expect(await save({ path: 'a.md', content: change })).toMatchObject({ ok: false, kind: 'io' });
});

test('a program that writes the same text once more is in the way of no save', async () => {
  // `r+` opens for writing without emptying the file, so the other program can write over the same
  // three bytes again and again.
  const file = openSync(path.join(rootPath, 'a.md'), 'r+');
  let isAnswered = false;
  const saving = save({ path: 'a.md', content: 'new', expectedVersion: versionOf('old') });
  void saving.finally(() => (isAnswered = true));
  // The same bytes give the same version, so only a check by content, not by modification time,
  // lets this save through.
  while (!isAnswered) {
    writeSync(file, 'old', 0);
    // Gives the event loop a turn. Without it the synchronous writes would keep the save from ever
    // finishing, and the loop would not end.
    await nextTurn();
  }
  closeSync(file);
  expect(await saving).toMatchObject({ ok: true });
  expect(await readFile(path.join(rootPath, 'a.md'), 'utf8')).toBe('new');
});

test('a save that is on disk has succeeded, whoever could not be told of it', async () => {
  // Each follower throws at once instead of returning a rejected promise, so the save has to
  // withstand a call that fails before there is anything to await.
  for (const follower of Object.values(followers)) {
    follower.mockImplementation(() => {
      throw new Error('out of order');
    });
  }
  expect(await save({ path: 'a.md', content: 'new' })).toEqual({ ok: true, version: versionOf('new') });
  expect(await readFile(path.join(rootPath, 'a.md'), 'utf8')).toBe('new');
  // The failures end up as warnings on the console, while the page's answer stays a plain success.
  expect(console.warn).toHaveBeenCalledTimes(4);
});

test('the user is not offered their own changes for review', async () => {
  await page.request('workspace:rename-entry', { path: 'a.md', nextName: 'b.md' });
  await page.request('workspace:copy-entry', { fromPath: 'b.md', targetFolderPath: null });
  await page.request('workspace:delete-entry', { path: 'b.md' });
  // A rename touches two paths, the old and the new. A copy names only the new entry, and `null`
  // as its target puts it at the top of the folder. A deletion names the entry that is gone.
  expect(followers.absorb.mock.calls.map(([, changed]) => changed)).toEqual([
    'a.md',
    'b.md',
    'b copy.md',
    'b.md',
  ]);
});

test('an HTML preview loads what lies beside it, and nothing else does', async () => {
  await write('page.html', '<p>');
  // The same HTML file gets the wider scope only as a preview. As an asset in a note it is held to
  // the one file, like any text.
  expect(await addressOf({ path: 'page.html' })).toMatchObject({ scope: 'directory' });
  expect(await addressOf({ path: 'page.html', purpose: 'markdown-asset' })).toMatchObject({ scope: 'exact' });
  // No `expectedVersion` was sent, so no bytes are kept with the address.
  expect(await addressOf({ path: 'a.md' })).toMatchObject({ scope: 'exact', snapshot: null });
});

test('a viewer gets the version that its text was read from, or none', async () => {
  const request = { path: 'a.md', expectedVersion: versionOf('old') };
  const capability = await addressOf(request);
  await write('a.md', 'new');
  // The bytes were kept when the address was made, so the later write does not reach a viewer that
  // already has one. Asking again with the old version fails instead of serving `new`.
  expect(Buffer.from(capability!.snapshot!.bytes).toString()).toBe('old');
  await expect(addressOf(request)).rejects.toThrow('Resource version changed');
  // The version is out of date here as well, yet the answer speaks of scope, so that refusal comes
  // before the comparison of versions.
  const asset = addressOf({ ...request, purpose: 'markdown-asset' });
  await expect(asset).rejects.toThrow('Versioned preview input exceeds its supported scope or size.');
});

// Each row gives the action, what it refuses, the request and the message.
test.each<[string, string, object, string]>([
  ['get-file-url', 'no file', { path: ' ' }, 'File path is required.'],
  [
    'get-file-url',
    'a purpose that takes a document of the page',
    { path: 'a.md', purpose: 'document-projection' },
    'Local file capability purpose is invalid.',
  ],
  [
    'get-file-url',
    'a PDF viewer for something else',
    { path: 'fake.pdf' },
    'Resource does not have a PDF header.',
  ],
  [
    'create-preview-document',
    'a document that is no HTML',
    { path: 'a.md', content: '' },
    'Unsupported preview document.',
  ],
  [
    'reveal-entry-in-finder',
    'a program of the page’s choice',
    { path: 'a.md', strategy: 'custom' },
    'Unsupported external app opening strategy.',
  ],
])('%s refuses %s', async (action, _, request, message) => {
  // The name promises a PDF but the content has no PDF header, so the refusal must come from
  // reading the file.
  await write('fake.pdf', 'no');
  await expect(page.request(`workspace:${action}`, request as Wire)).rejects.toThrow(message);
});

test('the user is asked before a file may run', async () => {
  const script = path.join(rootPath, 'tool');
  await write('tool', '#!/bin/sh');
  await chmod(script, 0o755);

  fake.user.answerNext('native.executable.open.cancel');
  expect(await open('tool')).toEqual({ ok: false, cancelled: true });
  expect(fake.opened).toEqual([]);

  // A promise as the answer keeps the question open, which leaves time to remove the file while
  // the user is still deciding.
  const answer = Promise.withResolvers<string>();
  fake.user.answerNext(answer.promise);
  const opening = open('tool');
  // The first box belongs to the cancelled attempt, the second to this one. Waiting for it makes
  // sure that the file existed when the question was asked.
  await vi.waitFor(() => expect(fake.user.boxes).toHaveLength(2));
  await rm(script);
  answer.resolve('native.executable.open.confirm');
  // The user's consent does not stand in for the file: it is looked up again after the answer, and
  // the opening fails.
  await expect(opening).rejects.toThrow('no such file');

  expect(await open('a.md')).toEqual({ ok: true });
  // `a.md` is the only entry, so neither attempt at `tool` reached the system.
  expect(fake.opened).toEqual([{ kind: 'path', target: path.join(rootPath, 'a.md') }]);
});

// U+202E makes the letters after it run from right to left, so `photo`, the mark and `gpj.sh`
// would show as `photohs.jpg`. The box must spell the mark out as an escape. The question comes
// although no executable bit was set.
test('a script cannot pass itself off as a picture with letters that turn its name around', async () => {
  await write('photo\u202Egpj.sh', '#!/bin/sh');
  fake.user.answerNext('native.executable.open.cancel');
  await open('photo\u202Egpj.sh');
  expect(fake.user.boxes[0]?.message).toContain('photo\\u202Egpj.sh');
});

test('a page runs two conversions at a time, and they end with it', async () => {
  // A conversion that ends only when its signal is aborted, so the test decides how long each one
  // occupies its place.
  convert.mockImplementation(
    (_root, _path, { signal }: { signal: AbortSignal }) =>
      new Promise((_, reject) => signal.addEventListener('abort', () => reject(new Error('cancelled')))),
  );
  const start = (requestId: string, from = page) =>
    from.request('workspace:convert-office-docx', { path: 'a.doc', requestId });
  const cancel = (requestId: string) => page.request('workspace:convert-office-docx-cancel', { requestId });

  // The expectations are attached before the conversions are ended, so that the rejections find a
  // handler when they come.
  const first = expect(start('1')).rejects.toThrow('cancelled');
  const second = expect(start('2')).rejects.toThrow();
  await expect(start('2')).rejects.toThrow('already running');
  await expect(start('3')).rejects.toThrow('Only 2 Office conversions may run in one window at a time.');
  // The limit and the request ids count per page: a second page may start `3` although the first
  // was just refused it. The converter is therefore called 2 + 1 = 3 times, and never for the two
  // refused starts.
  start('3', await fake.openPage()).catch(() => {});
  await vi.waitFor(() => expect(convert).toHaveBeenCalledTimes(3));

  expect(await cancel('1')).toEqual({ cancelled: true });
  await first;
  // A conversion that has ended is forgotten, so cancelling it again finds nothing.
  expect(await cancel('1')).toEqual({ cancelled: false });
  // Closing the page has to abort `2`, which nobody cancelled.
  page.page.close();
  await second;
});
