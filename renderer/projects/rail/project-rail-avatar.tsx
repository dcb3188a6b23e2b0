/*
 * Draws the mark for where a project lies and, in the compact form, a badge with the project's
 * icon over or beside it by style. The badge tries the image first, then the emoji, then the
 * initial. All of it is hidden from screen readers, so the surrounding control must carry the
 * name.
 */
import { useState, type ReactNode } from 'react';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { ContextAssetMark, type ContextAssetKind } from '../context-asset-mark.tsx';

interface ProjectRailAvatarProps {
  /**
   * Wins over the emoji when both are given.
   */
  readonly imageUrl: string | null;
  readonly emoji: string | null;
  /** Shown when the project has no icon. */
  readonly initial: string;
  readonly contextAssetKind: ContextAssetKind;
  /** Without it, the name stands beside the avatar, which then only tells where the project lies. */
  readonly compact: boolean;
}

export function ProjectRailAvatar(props: ProjectRailAvatarProps): ReactNode {
  const { imageUrl, emoji, initial, contextAssetKind, compact } = props;
  // Keeps the address that failed and not just a flag, so a new image address gets its own try
  // without a reset.
  const [failedUrl, setFailedUrl] = useState<string | null>(null);
  const hasImage = imageUrl !== null && imageUrl !== failedUrl;
  // The emoji and initial classes exclude each other, and neither applies while an image is shown.
  const badgeClass = joinClassNames(
    'desktop-project-switcher-rail-identity-badge',
    !hasImage && emoji !== null && 'desktop-project-switcher-rail-identity-badge-emoji',
    !hasImage && emoji === null && 'desktop-project-switcher-rail-initial',
  );
  const context = (
    <span
      className={joinClassNames(
        'desktop-project-switcher-rail-avatar desktop-project-switcher-rail-context-avatar',
        compact && 'desktop-project-switcher-rail-compact-context-avatar',
      )}
      aria-hidden
    >
      <ContextAssetMark kind={contextAssetKind} />
    </span>
  );
  // The badge is left out here, so the image is not even requested.
  if (!compact) return context;
  return (
    <span className="desktop-project-switcher-rail-avatar-stack" aria-hidden>
      {context}
      <bdi className={badgeClass}>
        {hasImage ? (
          <img
            className="desktop-project-switcher-rail-image"
            src={imageUrl}
            alt=""
            draggable={false}
            onError={() => setFailedUrl(imageUrl)}
          />
        ) : (
          (emoji ?? initial)
        )}
      </bdi>
    </span>
  );
}
