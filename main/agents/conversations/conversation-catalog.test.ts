/*
 * Exercises the catalog on real files in a test folder: a test changes one catalog, flushes it,
 * and often opens a second on the same paths to see what reached the disk. The helpers record and
 * found both build native ids as native-N, so a kept record and a found session with the same
 * number count as one conversation.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, rmdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ConversationRecord } from '#local-api/agents/conversation/conversation.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createConversationCatalog, type ConversationCatalog } from './conversation-catalog.ts';

let folder: string;
let file: string;
let former: string;
beforeEach(() => {
  folder = makeTestFolder();
  file = path.join(folder, 'agent-runtime/conversations.json');
  former = path.join(folder, 'agent-conversations.json');
});
const openCatalog = () => createConversationCatalog(file, former);

/**
 * Takes a single digit only: 10 would give 2026-01-010.
 */
const dayOf = (day: number) => `2026-01-0${day}T00:00:00.000Z`;
const record = (id: string): ConversationRecord => ({
  sessionId: id,
  runtimeId: 'aster',
  providerSessionId: `native-${id}`,
  sourceScopeId: 'default',
  workspaceRoot: '/project',
  title: id,
  createdAt: dayOf(Number(id)),
  updatedAt: dayOf(Number(id)),
  selectedModel: null,
  isConfirmed: true,
});
/**
 * The position in dates becomes the native id and the title, so the same position in a later page
 * means the same conversation.
 */
const found = (dates: readonly string[], sourceScopeId = 'default') => ({
  nextCursor: null,
  sourceScopeId,
  sessions: dates.map((updatedAt, index) => ({
    providerSessionId: `native-${index}`,
    title: `Title ${index}`,
    createdAt: updatedAt,
    updatedAt,
  })),
});
const titlesOf = async (catalog: ConversationCatalog, includeArchived = false) =>
  (await catalog.list('/project', { includeArchived })).sessions.map(({ title }) => title);

test('a removed conversation stays away, and one that went on elsewhere comes first', async () => {
  const first = openCatalog();
  const [removed, , last] = await first.addFound('aster', '/project', found([3, 2, 1].map(dayOf)));
  first.remove(removed!.sessionId, false);
  // Title 0 moves to day 9 but keeps its removal mark and its emptied title. Title 2 moves from
  // day 1 to day 8 and so passes Title 1, which stays at day 2.
  await first.addFound('aster', '/project', found([9, 2, 8].map(dayOf)));
  await first.flush();
  expect(await titlesOf(openCatalog())).toEqual(['Title 2', 'Title 1']);
  expect(readFileSync(file, 'utf8')).not.toContain('Title 0');

  // It is opened here, under the name that it has here.
  first.keep({ ...record('9'), ...last!, sessionId: 'open', title: 'Opened', updatedAt: dayOf(1) });
  // Keeping it under the id 'open' drops the found entry with the same native id, so Title 2 is
  // not listed beside it. Day 2 then comes before day 1.
  await first.flush();
  expect(await titlesOf(openCatalog())).toEqual(['Title 1', 'Opened']);
});

test('a disk that fails for a while costs nothing of the list', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const before = openCatalog();
  before.keep(record('1'));
  await before.flush();

  renameSync(file, `${file}.aside`);
  mkdirSync(file); // neither read nor written
  const catalog = openCatalog();
  catalog.keep(record('2'));
  // Resolves although nothing was written: the failure is only warned of, and the catalog still
  // counts as unwritten.
  await catalog.flush();
  expect(await titlesOf(catalog)).toEqual(['2']);
  rmdirSync(file);
  renameSync(`${file}.aside`, file);
  // The list was never read, so this write reads it first and merges record 1 from the disk with
  // record 2 from memory. Writing at once would have lost record 1.
  await catalog.flush();
  expect(await titlesOf(openCatalog())).toEqual(['2', '1']);
});

test('a conversation that its agent has lost is listed again when the agent tells of it', async () => {
  const catalog = openCatalog();
  catalog.keep(record('0'));
  catalog.miss('0');
  expect(await titlesOf(catalog)).toEqual([]);
  // Even a date of 1970 brings it back, since being told of is enough. The entry was only marked,
  // not deleted, so its id and its title '0' survive instead of 'Title 0'.
  await catalog.addFound('aster', '/project', found([new Date(0).toISOString()]));
  expect((await catalog.list('/project')).sessions).toMatchObject([{ sessionId: '0', title: '0' }]);
});

test('an archived conversation stays in the archive, whoever goes on with it', async () => {
  const catalog = openCatalog();
  catalog.keep(record('1'));
  catalog.archive('1', true);
  // The new record is laid over the old one and has no archivedAt of its own, so the mark stays.
  catalog.keep(record('1'));
  await catalog.addFound('aster', '/project', found([dayOf(5), dayOf(6)]));
  expect(await titlesOf(catalog)).toEqual(['Title 0']);
  expect(await titlesOf(catalog, true)).toEqual(['1', 'Title 0']);
  catalog.archive('1', false);
  expect(await titlesOf(catalog)).toEqual(['1', 'Title 0']);
});

test('all of thousands of conversations are kept, and listed a page at a time', async () => {
  const catalog = openCatalog();
  // Another agent's, or it would merge with the found native-1. Its date lies before all the found
  // ones, which begin in September 2001, so it must come last.
  catalog.keep({ ...record('1'), runtimeId: 'other', updatedAt: '2001-01-01T00:00:00.000Z' });
  const dates = Array.from({ length: 6_000 }, (_, index) =>
    new Date(1e12 + (index >> 1) * 1_000).toISOString(),
  );
  await catalog.addFound('aster', '/project', found(dates));
  await catalog.flush();
  const again = openCatalog();
  const titles: string[] = [];
  let cursor: string | null = null;
  do {
    const page = await again.list('/project', cursor === null ? {} : { cursor });
    titles.push(...page.sessions.map(({ title }) => title));
    cursor = page.nextCursor;
  } while (cursor !== null);
  expect(new Set(titles).size).toBe(6_001);
  expect(titles.at(-1)).toBe('1');
});

test('the list of former days is taken over once', async () => {
  // The former list calls these fields id and provider, and has no scope.
  const { sessionId: id, runtimeId: provider, sourceScopeId: _, ...kept } = record('1');
  const conversations = [
    { ...kept, id, provider },
    { ...kept, id: '2', provider, providerSessionId: 'native-2', title: 'Removed', isRemoved: true },
  ];
  writeFileSync(former, JSON.stringify({ version: 1, conversations }));
  const catalog = openCatalog();
  // Listing waits until the files are read, and only then is a write due. A flush before that
  // would find nothing to write and leave the former file in place.
  expect(await titlesOf(catalog)).toEqual(['1']);
  await catalog.flush();
  expect(existsSync(former)).toBe(false);
  // Where its agent kept it was not noted then: it is the one that tells of it.
  const tell = found([dayOf(1), dayOf(1), dayOf(1)], 'local:elsewhere');
  // A record without a scope matches any scope, so native-1 and native-2 are recognised and take
  // over this one.
  await catalog.addFound('aster', '/project', tell);
  expect(await titlesOf(catalog)).not.toContain('Removed');
  expect(await catalog.find('1', '/project')).toMatchObject({ sourceScopeId: 'local:elsewhere' });
});

test('a list of other versions is read, its damaged records apart, and what only they use stays in it', async () => {
  const native = (providerSessionId: string) => ({
    sessionId: providerSessionId,
    workspaceRoot: '/project',
    providerSessionId,
    sourceScopeId: 'default',
    createdAt: dayOf(1),
    updatedAt: dayOf(1),
    availability: 'available',
    lastSequence: 7,
  });
  // The first three show how agent ids are read: two are renamed, and a missing one becomes codex.
  // Record d is dropped for its date; e is not listed, yet must still be written back.
  const records = [
    { ...native('a'), runtimeId: 'opencode' },
    { ...native('b'), runtimeId: 'workbuddy' },
    native('c'),
    { ...native('d'), createdAt: 'damaged' },
    { ...native('e'), runtimeId: 'pi', availability: 'unverified' },
  ];
  mkdirSync(path.dirname(file));
  writeFileSync(file, JSON.stringify({ version: 1, records }));
  const catalog = openCatalog();
  const { sessions } = await catalog.list('/project');
  expect(sessions.map(({ runtimeId }) => runtimeId)).toEqual([
    'marrovek-agent',
    'workbuddy-international',
    'codex',
  ]);
  // Any change would do: without one, flush has nothing to write.
  catalog.archive('a', true);
  await catalog.flush();
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({
    version: 2,
    records: [
      { sessionId: 'a', lastSequence: 7, runtime: { kind: 'managed-harness' } },
      { sessionId: 'b' },
      { sessionId: 'c' },
      { sessionId: 'e' },
    ],
  });

  const newer = JSON.stringify({ version: 3, records: [] });
  writeFileSync(file, newer);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const older = openCatalog();
  older.keep(record('1'));
  // Version 3 is above the 2 that is known here, so reading throws, at the start and again before
  // the write. The file is therefore neither overwritten nor put aside.
  await older.flush();
  expect(readFileSync(file, 'utf8')).toBe(newer);
});
