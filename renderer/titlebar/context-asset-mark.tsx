import { Cloud, Folder } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Workspace } from '#shared/workspace-record.ts';

/** Whether a project lies only on this computer, or also in the cloud. */
export type ContextAssetKind = 'cloud' | 'local';

export function workspaceContextKind({ marrovekGitRemote }: Workspace): ContextAssetKind {
  return marrovekGitRemote?.projectId ? 'cloud' : 'local';
}

export function ContextAssetMark({
  kind,
  size = 15,
}: {
  readonly kind: ContextAssetKind;
  readonly size?: number;
}): ReactNode {
  const Icon = kind === 'cloud' ? Cloud : Folder;
  return <Icon size={size} strokeWidth={1.75} data-context-asset-kind={kind} aria-hidden />;
}
