import type { ReactNode } from 'react';
import { AgentFilePresenceBadge } from './agent-file-presence-badge.tsx';
import { isDocumentDataNode, type DataNode } from '#ui/core/data-node.ts';
import type { WorkbenchWorkspace } from '#ui/core/workbench-workspace.ts';
import { agentFilePresenceStore } from './agent-file-presence-store.ts';
import { findWorkspaceResource } from '../files/workbench-data-port.ts';

interface ExplorerFilePresenceProps {
  readonly workspace: WorkbenchWorkspace;
  readonly node: DataNode;
}

/** Shows in a row of the explorer that an agent works on the file. */
export function ExplorerFilePresence({ workspace, node }: ExplorerFilePresenceProps): ReactNode {
  if (!agentFilePresenceStore || !isDocumentDataNode(node)) return null;
  const found = findWorkspaceResource(workspace, node.path);
  if (!found) return null; // its row is about to go
  const { folder, providerPath } = found;
  return (
    <AgentFilePresenceBadge
      rootPath={folder.workspace.path}
      path={providerPath ?? ''}
      store={agentFilePresenceStore}
      variant="explorer"
    />
  );
}
