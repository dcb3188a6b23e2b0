/*
 * Sends one background request per case from a fake page and compares the window's colour and the
 * colour mode afterwards with a short text. Cases marked as unchanged must leave the window with
 * the colour it had before.
 */
import { expect, test } from 'vitest';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { Wire } from '#runtime/port.ts';
import { registerWindowBackgroundIpcHandlers } from './window-background-ipc.ts';

test.each<[Wire, string]>([
  [{ background: '#18130F', themeSource: 'dark' }, '#18130F in dark mode'],
  [{ background: '#fafafa', themeSource: 'system' }, '#fafafa in light mode'],
  [null, 'unchanged'],
  [{ background: '#000', themeSource: 'dark' }, 'unchanged'],
  [{ background: '#00000080', themeSource: 'dark' }, 'unchanged'],
  [{ background: 'rgb(0, 0, 0)', themeSource: 'dark' }, 'unchanged'],
  [{ background: '#000000', themeSource: 'night' }, 'unchanged'],
])('after %j a window is %s', async (request, expected) => {
  const fake = createFakeRuntime();
  // The empty object stands for a window chrome without `synchronizeAppearance`, which the handler
  // has to cope with.
  registerWindowBackgroundIpcHandlers(fake.runtime.requests, fake.runtime, {});
  const { page, send } = await fake.openPage();
  const window = fake.outside(fake.runtime.windowOf(page)!);
  // Kept from before the request, since a refused one is recognised by the colour staying the
  // same.
  const first = window.background;
  send('appearance:set-window-background', request);
  const mode = fake.runtime.colorMode() ? 'dark' : 'light';
  expect(window.background === first ? 'unchanged' : `${window.background} in ${mode} mode`).toBe(expected);
});
