import { useEffect, useState, type ReactNode } from 'react';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { WorkspaceFolder } from '#ui/core/workbench-workspace.ts';
import { useLatestAiEditRequest } from './use-latest-ai-edit-request.ts';

interface FollowedEditsProps {
  readonly desktop: DesktopBridge;
  readonly folders: readonly WorkspaceFolder[];
}

/** By then the first document stands there, and whoever wanted to go on typing has begun. */
const AT_REST_MS = 3_000;

/** Has the open documents show what agents, scripts and other programs change in them. */
export function FollowedEdits({ desktop, folders }: FollowedEditsProps): ReactNode {
  const [isAtRest, setAtRest] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => requestIdleCallback(() => setAtRest(true)), AT_REST_MS);
    return () => clearTimeout(timer);
  }, []);
  if (!isAtRest) return null;
  return folders
    .filter(({ capabilities }) => capabilities.watch)
    .map(({ id, workspace }) => <FollowedFolder key={id} desktop={desktop} rootPath={workspace.path} />);
}

function FollowedFolder(props: { readonly desktop: DesktopBridge; readonly rootPath: string }): ReactNode {
  useLatestAiEditRequest(props.desktop, props.rootPath);
  return null;
}
