/*
 * Shows where the active entry lies on this machine and opens what is typed in its place. Typed
 * text is tried against the folders in order until one yields a node, and that search is handed to
 * `openFound` as a promise. The path shown is worked out the other way round, from the entry's URI
 * to the folder containing it.
 */
import type { ReactNode } from 'react';
import { useAppearance } from '#ui/appearance/appearance-root-provider.tsx';
import { PATH_LOCATION_BAR_COMPOSITION } from '#ui/appearance/root-theme.ts';
import type { DataNode } from '#ui/core/data-node.ts';
import { isDataResourceUri } from '#ui/core/data-resource-path.ts';
import { createWorkspaceResourceUri, resourceIdentity } from '#ui/core/resource-uri.ts';
import type { WorkspaceFolder } from '#ui/core/workbench-workspace.ts';
import { DesktopShellLocationBar } from '../window/titlebar/location-bar.tsx';
import { parseLocationBarInput, resolveLocationBarPath } from '../window/titlebar/location-path.ts';

interface WorkspaceLocationBarProps {
  readonly folders: readonly WorkspaceFolder[];
  readonly activePath: string | null;
  readonly resolveNode: (path: string) => Promise<DataNode | null>;
  /** False when nothing is found. */
  readonly openFound: (search: Promise<DataNode | null>) => Promise<boolean>;
}

/** The address of the active entry on this machine, in interface styles that have an address bar. */
export function WorkspaceLocationBar({
  folders,
  activePath,
  resolveNode,
  openFound,
}: WorkspaceLocationBarProps): ReactNode {
  const { composition } = useAppearance();
  if (composition.locationBar !== PATH_LOCATION_BAR_COMPOSITION) return null;

  async function find(typed: string): Promise<DataNode | null> {
    for (const { uri, workspace } of folders) {
      const path = parseLocationBarInput(typed, workspace.path);
      // Undefined means that this folder can't hold the typed path; null means the folder itself.
      if (path === undefined) continue;
      const resource = path === null ? uri : createWorkspaceResourceUri(uri, path);
      // A failed lookup counts as not found, so the next folder still gets its turn.
      const node = await resolveNode(resource).catch(() => null);
      if (node) return node;
    }
    return null;
  }
  return (
    <DesktopShellLocationBar
      path={describePlace(folders, activePath)}
      onNavigate={(typed) => openFound(find(typed))}
    />
  );
}

/** Turns the URI of an entry into its path on this machine. */
function describePlace(folders: readonly WorkspaceFolder[], resource: string | null): string {
  if (isDataResourceUri(resource)) {
    for (const { uri, workspace } of folders) {
      const path = resourceIdentity.relativePath(uri, resource);
      // An empty path is the folder itself and counts as a match, so only null moves on to the
      // next folder.
      if (path !== null) {
        return resolveLocationBarPath({ activePath: path || null, workspacePath: workspace.path });
      }
    }
  }
  // Without a matching entry the first folder is shown; there has to be at least one.
  return resolveLocationBarPath({ activePath: null, workspacePath: folders[0]!.workspace.path });
}
