/*
 * Checks that a first document opens for a newly opened project, and that a choice made while the
 * files are still being listed prevents it. The listing is a promise that the test resolves by
 * hand.
 */
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { DataNode } from '#ui/core/data-node.ts';
import type { DataPort } from '#ui/core/data-port.ts';
import type { WorkspaceFolder } from '#ui/core/workbench-workspace.ts';
import { useWorkspaceOpenIntent } from './use-workspace-open-intent.ts';

const readme: DataNode = { id: 'readme.md', path: 'readme.md', name: 'readme.md', type: 'file' };
const folders = [
  { uri: 'marrovek-local://workspace/garden', workspace: { path: '/garden' } } as WorkspaceFolder,
];
const intent = { id: '1', kind: 'opened', workspacePath: '/garden' } as const;

test.each([
  ['a first document opens by itself', false, ['readme.md']],
  ['whoever has chosen something before that stays there', true, []],
])('%s', async (_, hasChosen, expected) => {
  const listing = Promise.withResolvers<readonly DataNode[]>();
  const dataPort = { listChildren: () => listing.promise } as unknown as DataPort;
  const opened: string[] = [];
  const consume = vi.fn();
  // Read through a function at the moment of asking, so changing it needs no new render.
  let isInUse = false;
  function Window() {
    const open = (path: string) => void opened.push(path);
    const revealAgentWorkbench = () => {};
    const window = { intent, dataPort, folders, editorHydrated: true, open, consume, revealAgentWorkbench };
    useWorkspaceOpenIntent({ ...window, isInUse: () => isInUse });
    return null;
  }
  const root = createRoot(document.createElement('div'));
  flushSync(() => root.render(<Window />));
  isInUse = hasChosen;
  listing.resolve([readme]);
  // Awaited in both cases, as the intent is used up even when nothing opens. The document opens
  // before consume is called, so opened is final by then.
  await vi.waitFor(() => expect(consume).toHaveBeenCalledWith('1'));
  expect(opened).toEqual(expected);
  root.unmount();
});
