import { useState, type ReactNode } from 'react';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { ContextAssetMark, type ContextAssetKind } from '../../window/titlebar/context-asset-mark.tsx';

interface ProjectRailAvatarProps {
  readonly imageUrl: string | null;
  readonly emoji: string | null;
  /** Shown when the project has no icon. */
  readonly initial: string;
  readonly contextAssetKind: ContextAssetKind;
}

export function ProjectRailAvatar(props: ProjectRailAvatarProps): ReactNode {
  const { imageUrl, emoji, initial, contextAssetKind } = props;
  const [failedUrl, setFailedUrl] = useState<string | null>(null);
  const hasImage = imageUrl !== null && imageUrl !== failedUrl;
  const badgeClass = joinClassNames(
    'desktop-project-switcher-rail-identity-badge',
    !hasImage && emoji !== null && 'desktop-project-switcher-rail-identity-badge-emoji',
    !hasImage && emoji === null && 'desktop-project-switcher-rail-initial',
  );
  return (
    <span className="desktop-project-switcher-rail-avatar-stack" aria-hidden>
      <span className="desktop-project-switcher-rail-avatar desktop-project-switcher-rail-context-avatar desktop-project-switcher-rail-compact-context-avatar">
        <ContextAssetMark kind={contextAssetKind} />
      </span>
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
