/*
 * Checks that quitting is given up when a window opens while the first joined part is still
 * closing.
 */
import { expect, test, vi } from 'vitest';
import { createApplicationLife } from '#runtime/application-life.ts';
import { createQuitting } from './quitting.ts';

test('a window that opens while something still ends stays open, and so does what runs in it', async () => {
  const windows: { close: () => boolean }[] = [];
  let hasEnded = false;
  const life = createApplicationLife(() => (hasEnded = true));
  const runtime = { on: life.events.on, quit: life.quit, windows: () => windows, dialogs: {} };
  const quitting = createQuitting({
    runtime: runtime as unknown as Parameters<typeof createQuitting>[0]['runtime'],
    t: (id) => id,
    showWindow: async () => {},
  });
  const task = Promise.withResolvers<void>();
  // Stays pending until the test resolves it, which holds the quitting open.
  const closeAll = vi.fn(() => task.promise);
  quitting.join({ closeAll });
  const closeTerminals = vi.fn(async () => {});
  quitting.join({ closeAll: closeTerminals });
  const window = {
    close() {
      windows.pop();
      // The window leaves the list at once, but its closing is reported in a later turn.
      setImmediate(() => life.windowClosed(window));
      return true;
    },
  };

  life.quit();
  await vi.waitFor(() => expect(closeAll).toHaveBeenCalled());
  windows.push(window);
  life.windowOpened(window);
  task.resolve();
  // Lets the promise callbacks after the resolve run first; without this wait the expectations
  // would hold too early.
  await new Promise(setImmediate);
  expect([windows.length, hasEnded]).toEqual([1, false]);
  expect(closeTerminals).not.toHaveBeenCalled();
});
