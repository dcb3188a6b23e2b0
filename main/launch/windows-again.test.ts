import { expect, test } from 'vitest';
import type { AppWindow } from '#runtime/port.ts';
import { WindowWorkspaceState } from '../windows/window-workspace-state.ts';
import { rememberWindows, takeWindows } from './windows-again.ts';

test('a window whose folders are still being opened comes back with them', () => {
  const shown = { initialWorkspaceId: 'workbench:one', initialWorkspacePaths: ['/garden'] };
  const state = new WindowWorkspaceState(shown);
  Object.assign(process.env, rememberWindows({ all: () => [{} as AppWindow], getWindowState: () => state }));
  expect(takeWindows()).toEqual([shown]);
});
