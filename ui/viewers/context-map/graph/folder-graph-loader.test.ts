/*
 * Runs the folder graph loader against folders held in memory, under fake timers, so that pauses
 * of seconds pass at once. Subscribing starts the first load. The tests then change the array
 * behind the listing, call refresh and move the clock past the next permitted start, to see which
 * graph the state holds and which folders it knows.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DataNode } from '../../../core/data-node.ts';
import { createFolderGraphLoader } from './folder-graph-loader.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const describe = (path: string, type: DataNode['type'] = 'markdown'): DataNode => ({
  id: path,
  name: path,
  path,
  type,
});

test('while an agent writes, the map stays, a drag goes on, and the new notes come after it', async () => {
  const names = ['one.md'];
  const listFolders = vi.fn(async () => [
    { entries: names.map((name) => describe(name)), moreFollow: false },
  ]);
  const readTexts = async (paths: readonly string[]) => paths.map(() => '[[one]]');
  const loader = createFolderGraphLoader({
    folders: { listFolders, readTexts },
    folder: describe('', 'folder'),
  });
  const shown = () => loader.getState().graph?.rootNodes.map(({ name }) => name);
  const leave = loader.subscribe(() => {});
  await vi.advanceTimersByTimeAsync(10);
  expect(shown()).toEqual(['one.md']);
  const first = loader.getState().graph;

  loader.refresh(); // a save that changes no link
  await vi.advanceTimersByTimeAsync(2010);
  expect(listFolders).toHaveBeenCalledTimes(2);
  expect(loader.getState().graph).toBe(first);

  loader.hold(true);
  for (let index = 0; index < 10; index += 1) {
    names.push(`note ${index}.md`);
    loader.refresh();
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(loader.getState().graph).toBe(first);
  // Ten refreshes while held have only marked the graph as stale; letting go schedules the single
  // load that brings the count below to 3.
  loader.hold(false);
  await vi.advanceTimersByTimeAsync(2010);
  expect(shown()).toHaveLength(11);
  // Every note has the same text, so the ten new ones and one.md itself link to it: 11 sources.
  expect(loader.getState().graph!.backlinks[0]![1]).toHaveLength(11);
  expect(listFolders).toHaveBeenCalledTimes(3);
  leave();
});

test('a folder that is opened while the map is being read again shows its entries', async () => {
  const notes = Array.from({ length: 1001 }, (_, index) => describe(`${index}.md`)); // no other folder is listed unasked
  const folders = ['a', 'b'].map((path) => describe(path, 'folder'));
  const loader = createFolderGraphLoader({
    folders: {
      async listFolders(paths) {
        if (paths[0] !== '') await new Promise((resolve) => setTimeout(resolve, 50));
        return paths.map((path) => ({
          entries: path === '' ? [...folders, ...notes] : [describe(`${path}/one.md`)],
          moreFollow: false,
        }));
      },
      readTexts: async (paths) => paths.map(() => ''),
    },
    folder: describe('', 'folder'),
  });
  loader.open(new Set(['a']));
  const leave = loader.subscribe(() => {});
  await vi.advanceTimersByTimeAsync(500);
  notes.push(describe('new.md'));
  loader.refresh();
  await vi.advanceTimersByTimeAsync(1530);
  // The second load began 2000 ms after the first and waits 50 ms for the entries of a, so at 2030
  // ms it is still under way with the old set. Its graph must be completed with b before it is
  // shown, or b would stay without entries.
  loader.open(new Set(['a', 'b']));
  await vi.advanceTimersByTimeAsync(500);
  expect([...loader.getState().graph!.childrenByFolderPath.keys()]).toEqual(['', 'a', 'b']);
  leave();
});
