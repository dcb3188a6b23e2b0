/*
 * Quits a fake runtime and checks who hears of it, in which order, and which windows remain. After
 * a quit that came to nothing, the next one must still reach the end.
 */
import { expect, test } from 'vitest';
import { createFakeRuntime } from './fake/fake-runtime.ts';

test('a quit asks everybody, closes the windows and ends', async () => {
  const fake = createFakeRuntime();
  const told: string[] = [];
  for (const name of ['quit-asked', 'last-window-closed', 'quitting', 'ended'] as const) {
    fake.runtime.on(name, () => told.push(name));
  }
  for (const name of ['first', 'second']) {
    const { page } = await fake.openPage();
    const window = fake.runtime.windowOf(page)!;
    window.on('closing', () => told.push(`may ${name} close`));
    window.on('closed', () => told.push(`${name} closed`));
  }
  const endRefusal = fake.runtime.on('quit-asked', (event) => event.refuse());
  fake.runtime.quit();
  // The refusal comes before any window is asked. `splice(0)` also empties the list for the second
  // quit.
  expect(told.splice(0)).toEqual(['quit-asked']);

  endRefusal();
  fake.runtime.quit();
  await expect.poll(() => fake.exitCode).toBe(0);
  expect(told).toEqual([
    'quit-asked',
    'may first close',
    'may second close',
    'first closed',
    'second closed',
    'quitting',
    'ended',
  ]);
});

test('a window that opens while the others close ends the quit, and the next quit closes it', async () => {
  const fake = createFakeRuntime();
  const { page } = await fake.openPage();
  // Removed at once, so that the second quit opens no further window.
  const off = fake.runtime.windowOf(page)!.on('closing', () => {
    off();
    void fake.openPage();
  });
  fake.runtime.quit();
  await expect.poll(() => page.destroyed).toBe(true);
  // The first window did not refuse and closes; the new one has set the state back to running.
  expect(fake.runtime.windows()).toHaveLength(1);
  expect(fake.exitCode).toBeNull();

  fake.runtime.quit();
  await expect.poll(() => fake.exitCode).toBe(0);
});
