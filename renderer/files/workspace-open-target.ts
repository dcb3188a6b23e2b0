import { isDocumentDataNode, type DataNode } from '#ui/core/data-node.ts';
import type { DataPort } from '#ui/core/data-port.ts';
import { createWorkspaceResourceUri } from '#ui/core/resource-uri.ts';
import type { WorkspaceFolder } from '#ui/core/workbench-workspace.ts';
import type { WorkspaceOpenIntent } from '../projects/window-workspaces.ts';

/**
 * The first document to show in a project; null when there is none at the top level of a folder. Whoever wants a certain
 * entry of a project that is open gets no other one.
 */
export async function resolveWorkspaceOpenTarget(
  dataPort: Pick<DataPort, 'listChildren' | 'resolveNode'>,
  folders: readonly WorkspaceFolder[],
  { kind, workspacePath, preferredOpenPath }: WorkspaceOpenIntent,
): Promise<DataNode | null> {
  const chosen = folders.find(({ workspace }) => workspace.path === workspacePath) ?? folders[0];
  if (!chosen) return null;
  if (preferredOpenPath !== undefined) {
    const resource = createWorkspaceResourceUri(chosen.uri, preferredOpenPath);
    if (kind === 'document') {
      const node = await dataPort.resolveNode?.(resource);
      if (node) return node;
      // In the words of the system, which `explainFailure` puts into a sentence with the name of the file.
      throw new Error(`ENOENT: no such file or directory, open '${preferredOpenPath}'`);
    }
    const node = await dataPort.resolveNode?.(resource).catch(() => null);
    if (node && isDocumentDataNode(node)) return node;
  }
  for (const { uri } of [chosen, ...folders.filter((folder) => folder !== chosen)]) {
    const entries = await dataPort.listChildren(uri).catch(() => []);
    // Apps run something, so they wait until the user opens them.
    const documents = entries.filter(
      (node) => isDocumentDataNode(node) && node.type !== 'app' && !node.name.startsWith('.'),
    );
    const [first] = documents.toSorted(compareWorkspaceEntriesForOpening);
    if (first) return first;
  }
  return null;
}

const names = new Intl.Collator('en', { numeric: true, sensitivity: 'base' });

function compareWorkspaceEntriesForOpening(
  one: { readonly name: string },
  other: { readonly name: string },
): number {
  return (
    workspaceEntryOpenRank(one.name) - workspaceEntryOpenRank(other.name) ||
    names.compare(one.name, other.name)
  );
}

/** A "getting started" or "readme" file comes first. */
function workspaceEntryOpenRank(name: string): number {
  const known = [/^getting started\.md$/, /^readme(\.[\w-]+)?$/, /^index(\.[\w-]+)?$/];
  const rank = known.findIndex((pattern) => pattern.test(name.trim().toLowerCase()));
  return rank === -1 ? known.length : rank;
}
