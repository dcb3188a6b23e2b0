import type { ReactNode } from 'react';
import { useAppearance } from '#ui/appearance/appearance-root-provider.tsx';
import { PATH_LOCATION_BAR_COMPOSITION } from '#ui/appearance/root-theme.ts';
import { isDataResourceUri } from '#ui/core/data-resource-path.ts';
import { createWorkspaceResourceUri, resourceIdentity } from '#ui/core/resource-uri.ts';
import type { WorkspaceFolder } from '#ui/core/workbench-workspace.ts';
import { DesktopShellLocationBar } from '../window/titlebar/location-bar.tsx';
import { parseLocationBarInput, resolveLocationBarPath } from '../window/titlebar/location-path.ts';

interface WorkspaceLocationBarProps {
  readonly folders: readonly WorkspaceFolder[];
  readonly activePath: string | null;
  /** False when there is no such entry. */
  readonly show: (path: string) => Promise<boolean>;
}

/** The address of the active entry on this machine, in interface styles that have an address bar. */
export function WorkspaceLocationBar({ folders, activePath, show }: WorkspaceLocationBarProps): ReactNode {
  const { composition } = useAppearance();
  if (composition.locationBar !== PATH_LOCATION_BAR_COMPOSITION) return null;

  async function goTo(typed: string): Promise<boolean> {
    for (const { uri, workspace } of folders) {
      const path = parseLocationBarInput(typed, workspace.path);
      if (path === undefined) continue;
      if (await show(path === null ? uri : createWorkspaceResourceUri(uri, path))) return true;
    }
    return false;
  }
  return <DesktopShellLocationBar path={describePlace(folders, activePath)} onNavigate={goTo} />;
}

/** Turns the URI of an entry into its path on this machine. */
function describePlace(folders: readonly WorkspaceFolder[], resource: string | null): string {
  if (isDataResourceUri(resource)) {
    for (const { uri, workspace } of folders) {
      const path = resourceIdentity.relativePath(uri, resource);
      if (path !== null) {
        return resolveLocationBarPath({ activePath: path || null, workspacePath: workspace.path });
      }
    }
  }
  return resolveLocationBarPath({ activePath: null, workspacePath: folders[0]!.workspace.path });
}
