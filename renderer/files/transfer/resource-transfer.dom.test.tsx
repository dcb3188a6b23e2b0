/*
 * Tests how dropped files are resolved and how the store follows a drag that the system runs. The
 * first test feeds canned bridge answers to `resolveDroppedFiles` and looks at the kind that comes
 * out. The second sends DOM events and bridge messages to one store in sequence, under fake
 * timers, so each step relies on the state left by the one before.
 */
import { expect, test, vi } from 'vitest';
import type { ResourceTransferBridge } from '#shared/files/resource-transfer-bridge.ts';
import { resolveDroppedFiles } from './dropped-files.ts';
import { createResourceDragStateStore } from './resource-drag-state.ts';

const entry = { path: '/home/ada/a.md', name: 'a.md', entryType: 'file' } as const;
const file = new File([], 'a.md');

// In the last row one file meets zero inspected entries. The lengths differ, so the source stays
// as it was instead of pairing files with the wrong paths.
test.each([
  ['entries of a folder', { entries: [entry] }, null, 'workspace-entries'],
  ['paths on the machine', null, { entries: [entry] }, 'local-entries'],
  ['files when not each of them has a path', null, { entries: [] }, 'files'],
])('dropped files are %s', async (_, claimed, inspected, kind) => {
  const desktop = { claimResourceDrop: async () => claimed, inspectResourceDrop: async () => inspected! };
  const source = await resolveDroppedFiles(desktop, { kind: 'files', files: [file] }, 'terminal-path');
  expect(source.kind).toBe(kind);
});

test('a drag of the system is known while it is over the window, and no longer', async () => {
  vi.useFakeTimers();
  const previewResourceDrag = vi.fn(async () => ({ id: '1', entries: [entry] }));
  let tell: Parameters<ResourceTransferBridge['onResourceDragState']>[0] = () => {};
  const store = createResourceDragStateStore({
    resourceDragSessionSupported: true,
    previewResourceDrag,
    onResourceDragState: (listener) => {
      tell = listener;
      return () => {};
    },
  });
  const drag = async (type: string) => {
    const event = new Event(type, { bubbles: true });
    Object.assign(event, { dataTransfer: { types: ['Files'] }, relatedTarget: null });
    document.body.dispatchEvent(event);
    // Advancing by 0 ms fires no later timer but lets the promise of `previewResourceDrag` settle.
    await vi.advanceTimersByTimeAsync(0);
  };
  const known = () => store.getState()?.id;

  const unsubscribe = store.subscribe(() => {});
  await drag('dragenter');
  expect(known()).toBe('1');
  // The second enter comes before the 80 ms of the leave timer are over and clears it. So 100 ms
  // later the drag is still known, and the bridge has been asked only once.
  await drag('dragleave');
  await drag('dragenter');
  await vi.advanceTimersByTimeAsync(100);
  expect([known(), previewResourceDrag.mock.calls.length]).toEqual(['1', 1]);

  // The end of drag 0 must not clear drag 1, as the ids differ.
  tell({ id: '0', entries: null });
  expect(known()).toBe('1');
  await drag('dragleave');
  await vi.advanceTimersByTimeAsync(100);
  expect(known()).toBeUndefined();

  tell({ id: '2', entries: [entry] });
  unsubscribe();
  expect(known()).toBeUndefined();
  vi.useRealTimers();
});
