/*
 * Marks a project with a cloud or a folder icon. The kind is worked out from the workspace record
 * apart from the rendering, so other components can use it without the mark.
 */
import { Cloud, Folder } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';

/** Whether a project lies only on this computer, or also in the cloud. */
export type ContextAssetKind = 'cloud' | 'local';

/**
 * A remote without a `projectId` counts as local, just as a missing remote does.
 */
export function workspaceContextKind({ marrovekGitRemote }: Workspace): ContextAssetKind {
  return marrovekGitRemote?.projectId ? 'cloud' : 'local';
}

interface ContextAssetMarkProps {
  readonly kind: ContextAssetKind;
  readonly size?: number;
  readonly className?: string;
}

export function ContextAssetMark({ kind, size = 15, className }: ContextAssetMarkProps): ReactNode {
  const Icon = kind === 'cloud' ? Cloud : Folder;
  return (
    <span
      className={joinClassNames('desktop-project-context-asset-mark', className)}
      data-context-asset-kind={kind}
      aria-hidden
    >
      <Icon size={size} strokeWidth={1.75} />
    </span>
  );
}
