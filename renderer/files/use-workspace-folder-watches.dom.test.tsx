/*
 * Runs the watch hook in a real React root against a fake bridge that records which folders were
 * watched and keeps their listeners. The test changes the folders first, then sends changes
 * through the listener of one folder and compares everything the hook told, in order.
 */
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type {
  EntryMove,
  WorkspaceChange,
  WorkspaceWatchBridge,
} from '#shared/files/workspace-watch-bridge.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { createWorkspaceFolder, type WorkspaceFolder } from '#ui/core/workbench-workspace.ts';
import { useWorkspaceFolderWatches } from './use-workspace-folder-watches.ts';

function folder(name: string, watch = true): WorkspaceFolder {
  const workspace = { id: name, workspaceInstanceId: name, name, path: `/${name}` } as Workspace;
  return createWorkspaceFolder(workspace, { capabilities: { watch } });
}

test('the page follows the folders that it shows, and takes what is uncertain for a change of all', () => {
  const listeners = new Map<string, (change: WorkspaceChange) => void>();
  const started: string[] = [];
  // A path stays in started for good but leaves listeners on stop, so the two show apart what was
  // begun and what still runs.
  const watchWorkspace: WorkspaceWatchBridge['watchWorkspace'] = (rootPath, listener) => {
    started.push(rootPath);
    listeners.set(rootPath, listener);
    return {
      stop: () => void listeners.delete(rootPath),
      ready: Promise.resolve({ subscriptionId: '1', rootPath }),
    };
  };
  // All three callbacks write here, so the order between them is checked too.
  const told: unknown[] = [];
  function Window({ folders }: { readonly folders: readonly WorkspaceFolder[] }) {
    const onWorkspaceContentChanged = (...change: unknown[]) => void told.push(change);
    const onWorkspaceActivity = ({ name }: WorkspaceFolder) => void told.push(name);
    const onEntryMoved = ({ from, to }: EntryMove) => void told.push(`${from} -> ${to}`);
    useWorkspaceFolderWatches(
      { folders, onEntryMoved, onWorkspaceContentChanged, onWorkspaceActivity },
      desktop,
    );
    return null;
  }
  // Outside the component, because a new object on each render would run the watch effect again.
  const desktop = { watchWorkspace };
  const root = createRoot(document.createElement('div'));
  const show = (...folders: WorkspaceFolder[]) => flushSync(() => root.render(<Window folders={folders} />));
  const tell = (change: Partial<WorkspaceChange>) =>
    flushSync(() =>
      listeners.get('/garden')!({ rootPath: '/garden', eventType: 'change', path: null, ...change }),
    );

  show(folder('garden'), folder('kitchen'), folder('archive', false));
  // The garden comes as a new object with the same path, which must not start a second watch.
  show(folder('garden'), folder('cellar'));
  expect(started).toEqual(['/garden', '/kitchen', '/cellar']);
  expect([...listeners.keys()]).toEqual(['/garden', '/cellar']);

  tell({ path: 'a.md', paths: ['a.md'] });
  // An error without recovery adds nothing to told.
  tell({ eventType: 'error', error: 'No such folder' });
  // Neither path nor paths is known here, so null is told.
  tell({ recovered: true });
  tell({ paths: ['a', 'b'], moves: [{ from: 'a', to: 'b' }] });
  tell({ reason: 'focus' });
  expect(told).toEqual([
    [['a.md'], 'garden', false],
    'garden',
    [null, 'garden', false],
    'garden',
    'a -> b',
    [['a', 'b'], 'garden', false],
    'garden',
    [null, 'garden', true],
    'garden',
  ]);
  root.unmount();
  expect(listeners.size).toBe(0);
});
