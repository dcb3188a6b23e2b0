/*
 * Pins down which surface a requested view leads to, and which ones are offered when source
 * control or the cloud is absent. Only settings replace the files.
 */
import { expect, test } from 'vitest';
import { resolveWorkbenchSurface } from './workbench-surfaces.ts';

/**
 * Plain strings are valid React nodes, so nothing has to be rendered.
 */
const settings = { sidebar: 'pages', main: 'page' };
const git = { gitStatus: null, gitIncomingCount: 0, gitOperationLoading: false };

test.each([
  ['data', 'data', null],
  ['git', 'data', null],
  ['cloud', 'data', null],
  ['settings', 'settings', settings],
] as const)('a request for "%s" shows "%s"', (activeView, resolvedActiveView, resolvedSurface) => {
  expect(resolveWorkbenchSurface({ activeView, git, cloudEnabled: true, settings })).toMatchObject({
    resolvedActiveView,
    resolvedSurface,
  });
});

// Source control shows up in `gitEnabled` alone; its id is not listed even in the full window.
test('what the window lacks cannot be reached', () => {
  const lean = resolveWorkbenchSurface({ activeView: 'data', git: null, cloudEnabled: false, settings });
  expect(lean).toMatchObject({ availableSurfaceIds: ['data', 'settings'], gitEnabled: false });
  const full = resolveWorkbenchSurface({ activeView: 'data', git, cloudEnabled: true, settings });
  expect(full).toMatchObject({ availableSurfaceIds: ['data', 'cloud', 'settings'], gitEnabled: true });
});
