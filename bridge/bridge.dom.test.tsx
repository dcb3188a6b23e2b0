/*
 * Runs the bridge and viewer scripts against a fake kit and checks what a page's calls send and
 * what its listeners hear. Before each test both scripts are imported anew, and the API objects
 * they publish land in `desktop` and `viewer`. Requests and messages are both recorded in `sent`,
 * `answer` decides how a request completes, and `emit` plays the main process by calling the
 * listener of a channel.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { BridgeKit, Wire } from '#runtime/port.ts';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import { listBridgeArguments } from '#shared/service-families.ts';
import type { ViewerHostApiV1 } from '#shared/plug-ins/viewer-host-api.ts';

type Sent = [channel: string, payload?: Wire];

const sent: Sent[] = [];
/**
 * Holds one listener per channel: a second subscription to a channel replaces the first, so a test
 * can follow only one watch at a time.
 */
const listeners = new Map<string, Parameters<BridgeKit['on']>[1]>();
/**
 * A channel without a listener is passed over in silence.
 */
const emit = (channel: string, payload: Wire, ports: readonly MessagePort[] = []) =>
  listeners.get(channel)?.(payload, ports);
/**
 * Read at the moment of each request, so a test can replace it after the bridge has been built.
 */
let answer: () => Promise<Wire>;
let desktop: DesktopWith<'agents' | 'diagrams'>;
let viewer: ViewerHostApiV1;

/**
 * Looked up by file name. Empty text stands for a file that was made in the page, and a name that
 * is not listed counts as one too.
 */
const paths: Record<string, string> = { 'on-disk.txt': '/home/ada/on-disk.txt', 'pasted.png': '' };
const onDisk = new File([], 'on-disk.txt');
const pasted = new File([], 'pasted.png');

beforeEach(async () => {
  // Without this the second test would get the cached modules: `defineBridge` would not run again,
  // and `desktop` would stay tied to listeners that have just been cleared.
  vi.resetModules();
  // Emptied in place, because `emit` and the kit hold on to these same objects.
  sent.length = 0;
  listeners.clear();
  answer = async () => null;
  const kit: BridgeKit = {
    arguments: listBridgeArguments((channel) => /^(agent|mermaid|editor):/.test(channel)),
    request(...message) {
      // Recorded before it is answered, so a request that fails still shows up in `sent`.
      sent.push(message);
      return answer();
    },
    send: (...message) => void sent.push(message),
    on(channel, listener) {
      listeners.set(channel, listener);
      return () => void listeners.delete(channel);
    },
    publish(name, api) {
      if (name === 'marrovekDesktop') desktop = api as typeof desktop;
      else viewer = api as ViewerHostApiV1;
    },
    pathOf: ({ name }) => paths[name] ?? '',
  };
  // Must come before the imports, since the bridge script calls `defineBridge` while it is being
  // evaluated.
  vi.stubGlobal('defineBridge', (define: (kit: BridgeKit) => void) => define(kit));
  await import('./bridge.ts');
  await import('./viewer.ts');
});

test.each<[string, (bridge: typeof desktop) => unknown, Sent]>([
  [
    'a request',
    (b) => b.readFile({ rootPath: '/a', path: 'b' }),
    ['workspace:read-file', { rootPath: '/a', path: 'b' }],
  ],
  [
    'a request without payload',
    (b) => (b.selectFolder as (click: unknown) => unknown)('click'),
    ['workspace:select-folder-current', undefined],
  ],
  [
    'a message',
    (b) => b.setNativeSurfaceOccluded({ occluded: true }),
    ['native-surfaces:set-overlay-occluded', { occluded: true }],
  ],
  [
    'the files that have a path',
    (b) => b.importEntries({ rootPath: '/a', files: [pasted, onDisk], preferredName: null }),
    [
      'workspace:import-entries',
      { rootPath: '/a', sourcePaths: ['/home/ada/on-disk.txt'], preferredName: null },
    ],
  ],
  ['a member of a group', (b) => b.mermaid.cancel('7'), ['mermaid:cancel', '7']],
  [
    'nothing that a plug-in adds',
    () => (viewer.resource.open as (more: unknown) => unknown)({ path: '/etc' }),
    ['viewer-pack:resource-open', undefined],
  ],
])('sends %s', async (_, call, expected) => {
  // The table is built before any bridge exists, so each case is a function that gets the current
  // `desktop` only here.
  await call(desktop);
  // Array lengths are compared too: a request that passes on a missing payload is recorded with an
  // explicit undefined, hence the undefined in the expected pairs.
  expect(sent).toEqual([expected]);
});

// `pasted` has no path and makes each case fail; in the last one it does so although `onDisk`
// beside it has a path.
test.each<[string, (bridge: DesktopBridge) => Promise<unknown>]>([
  ['Dropped folder could not be resolved.', (b) => b.openDroppedWorkspaceInCurrentWindow(pasted)],
  ['No dropped files could be resolved.', (b) => b.importEntries({ rootPath: '/a', files: [pasted] })],
  [
    'One or more dropped resources could not be resolved.',
    (b) => b.inspectResourceDrop({ files: [onDisk, pasted] }),
  ],
])('fails with "%s" before anything is sent', async (message, call) => {
  // The failure has to arrive as a rejected promise; an error thrown straight from the call would
  // break the test before `rejects` could see it.
  await expect(call(desktop)).rejects.toThrow(message);
  expect(sent).toEqual([]);
});

test('a service that the build lacks has no members', () => {
  // The order counts as well: it is that of the keys in the table of service families.
  expect(desktop.services).toEqual(['agents', 'diagrams', 'markdown-format']);
  expect(Object.keys(desktop)).not.toContain('viewerPacks');
  expect(Object.keys(desktop)).not.toContain('getGitAutoCommitSettings');
  expect(Object.keys(desktop)).not.toContain('createTerminal');
});

test('attachments go by their paths, and pasted ones as bytes while there is room', async () => {
  const project = {
    epoch: '1',
    projectContext: { projectId: 'p', generation: 'g', rootPath: '/a' },
  };
  const stage = (...files: File[]) => desktop.stageAgentAttachments({ ...project, files });
  // Sizes are in units of 2 ** 20 bytes, the same as in the limit, so the numbers below compare
  // directly with 25.
  const paste = (megabytes: number) => new File([new Uint8Array(megabytes * 2 ** 20)], 'pasted.png');
  // The same file given twice stays two sources; nothing removes duplicates.
  await stage(onDisk, onDisk);
  // One character, but two bytes in UTF-8, which shows that bytes are sent and not text.
  await stage(new File(['ä'], 'pasted.png'), onDisk);
  const path = '/home/ada/on-disk.txt';
  expect(sent).toEqual([
    ['agent:reference-stage', { ...project, sources: [{ path }, { path }] }],
    [
      'agent:reference-stage',
      { ...project, sources: [{ name: 'pasted.png', bytes: new Uint8Array([0xc3, 0xa4]) }, { path }] },
    ],
  ]);

  // `pasted` has neither a path nor content, so the whole call is refused, including the file that
  // does have a path.
  await expect(stage(onDisk, pasted)).rejects.toThrow('empty or invalid');
  await expect(stage(...Array.from({ length: 33 }, () => onDisk))).rejects.toThrow('between 1 and 32');
  // Not awaited on purpose: its 20 MB are already counted when the next call checks, and 20 + 6 is
  // over 25. Once it has completed, the same 6 MB fit.
  const first = stage(paste(20));
  await expect(stage(paste(6))).rejects.toThrow('in-flight safety limit');
  await first;
  await stage(paste(6));
  // Two calls from the start of the test and the two that had room; the three refused ones sent
  // nothing.
  expect(sent).toHaveLength(4);
});

test('every request to save is answered, also when saving fails', async () => {
  const save = vi.fn();
  desktop.onDocumentSessionFlushRequested(save);
  emit('document-session:flush-requested', { requestId: '1', reason: 'app-close' });
  // The answer follows only after the savers' promises have settled, so it cannot be expected
  // right after `emit`.
  await vi.waitFor(() =>
    expect(sent).toEqual([['document-session:flush-result', { requestId: '1', ok: true }]]),
  );
  // Longer than the limit on messages: of 2000 characters, 500 must arrive.
  save.mockRejectedValue(new Error('x'.repeat(2000)));
  emit('document-session:flush-requested', { requestId: '2', reason: 'git-auto-commit' });
  await vi.waitFor(() =>
    expect(sent[1]).toEqual([
      'document-session:flush-result',
      { requestId: '2', ok: false, error: 'x'.repeat(500) },
    ]),
  );
  expect(save.mock.calls).toEqual([
    [{ requestId: '1', reason: 'app-close' }],
    [{ requestId: '2', reason: 'git-auto-commit' }],
  ]);
});

test('a watch hears of its own folder, and ends once even when it is stopped before it has begun', async () => {
  // Held open so that the test decides when the main process confirms the watch.
  const started = Promise.withResolvers<Wire>();
  answer = () => started.promise;
  const listener = vi.fn();
  const watch = desktop.watchWorkspace('/a', listener);
  // Emitted while the start is still unanswered: the listener must already be in place, and the
  // other folder's change must not reach it.
  emit('workspace:changed', { rootPath: '/b', eventType: 'change', path: null });
  emit('workspace:changed', { rootPath: '/a', eventType: 'change', path: 'notes.md' });
  expect(listener.mock.calls).toEqual([[{ rootPath: '/a', eventType: 'change', path: 'notes.md' }]]);

  // No subscription id is known yet, so this sends nothing; the stop request follows when the
  // answer below brings the id '7'.
  watch.stop();
  started.resolve({ subscriptionId: '7', rootPath: '/a' });
  await watch.ready;
  // The second stop finds the id already cleared, which is why only one `workspace:watch-stop` is
  // expected.
  watch.stop();
  expect(sent).toEqual([
    ['workspace:watch-start', { rootPath: '/a' }],
    ['workspace:watch-stop', { subscriptionId: '7' }],
  ]);
});

test('a watch that cannot begin tells its listener and its caller', async () => {
  answer = () => Promise.reject(new Error('No such folder.'));
  const listener = vi.fn();
  // The bridge attaches its own handler to `ready` first, so the listener has been told by the
  // time this expectation settles.
  await expect(desktop.watchWorkspace('/a', listener).ready).rejects.toThrow('No such folder.');
  expect(listener.mock.calls).toEqual([
    [{ rootPath: '/a', eventType: 'error', path: null, error: 'No such folder.' }],
  ]);
});

test('the port of a session reaches the page as a message of its own window', async () => {
  // Replaced by a function that does nothing, so the port is not really transferred and can still
  // be compared.
  const post = vi.spyOn(window, 'postMessage').mockImplementation(() => {});
  const { port1 } = new MessageChannel();
  const binding = { connection: 'c', hostGeneration: 'g' };
  emit('session:port', binding, [port1]);
  expect(post.mock.calls).toEqual([[{ type: 'marrovek-session-port', binding }, '*', [port1]]]);
});
