/*
 * Checks that the alert in a project's settings goes away once git answers again after a failure.
 * The sections from `useGit` are rendered against a fake port whose status reads succeed, fail and
 * then wait for the test.
 */
import { Fragment, type ReactNode } from 'react';
import { test, vi } from 'vitest';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { render } from '#ui/fixtures/render.tsx';
import { createFakeGit } from '../fixtures/fake-git-port.ts';
import type { WindowContext } from '../window/window-feature.ts';
import { useGit } from './use-git.tsx';

/**
 * The context holds only what this test needs, hence the cast through `unknown`.
 */
function Settings({ desktop }: { readonly desktop: DesktopBridge }): ReactNode {
  const folder = { uri: 'file:///garden', workspace: { path: '/garden' } };
  const workspace = { id: 'garden', folders: [folder] };
  const context = { desktop, workspace, sidebar: { toggleOf: () => ({}) } };
  const { settingsSections = [] } = useGit(context as unknown as WindowContext) ?? {};
  return settingsSections.map(({ id, view }) => <Fragment key={id}>{view}</Fragment>);
}

test('the settings of a project come back when git has been too slow once', async () => {
  const { port, change } = createFakeGit({});
  // Holds the third read back. If it answered at once, the alert could be gone before the polling
  // sees it.
  const { promise: unchanged, resolve: answer } = Promise.withResolvers<null>();
  const getGitStatus = vi
    .fn(port.getGitStatus)
    .mockImplementationOnce(port.getGitStatus)
    .mockRejectedValueOnce(new Error('Git command timed out after 5s.'))
    .mockReturnValueOnce(unchanged);
  // Never settles, so reading the configuration cannot raise an alert of its own.
  const readMarrovekConfig = () => new Promise(() => {});
  const desktop = { ...port, services: ['git'], getGitStatus, readMarrovekConfig };
  render(<Settings desktop={desktop as unknown as DesktopBridge} />);
  const isTold = () => document.querySelector('[role="alert"]') !== null;
  await vi.waitUntil(() => getGitStatus.mock.calls.length === 1);
  change({});
  await vi.waitUntil(isTold);
  // This answer carries no status, yet it has to clear the alert.
  answer(null);
  await vi.waitUntil(() => !isTold());
});
