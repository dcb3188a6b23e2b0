/*
 * Shows a sound file as a card with its icon, its name and the browser's own player. The outer
 * wrapper waits for an address, the inner one tracks whether the player reports success or
 * failure, and the player's events feed both that report and the kept position. Because the player
 * is keyed by its address, another address makes a new element, which restores the position again.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { FilePreviewIcon } from '../../kit/file-icons/file-icons.tsx';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';
import { MediaSurface, ResourcePreviewState, type ResourceViewerProps } from './resource-preview-state.tsx';
import { useKeptTime } from './use-kept-time.ts';

type AudioResourceViewerProps = ResourceViewerProps & Pick<PresetViewerRenderContext, 'fileIconTheme'>;

export function AudioResourceViewer({ fileIconTheme, ...props }: AudioResourceViewerProps): ReactNode {
  const { t } = useLocalization();
  const { restoreTime, keepTime } = useKeptTime();
  const { name } = props.document;
  return (
    <ResourcePreviewState {...props} kind="audio">
      {(fileUrl) => (
        <MediaSurface {...props} kind="audio" fileUrl={fileUrl}>
          {({ onReady, onFailure }) => (
            <div className="media-preview-card">
              <FilePreviewIcon name={name} type="audio" size={54} theme={fileIconTheme} />
              <strong dir="auto">{name}</strong>
              {/* oxlint-disable-next-line jsx-a11y/media-has-caption -- a file of the user's own */}
              <audio
                key={fileUrl}
                src={fileUrl}
                aria-label={name}
                controls
                preload="metadata"
                onLoadedMetadata={(event) => {
                  // The position is set once the metadata has arrived, and before the surface is
                  // marked ready, so the card isn't reported as ready at the old place.
                  restoreTime(event);
                  onReady();
                }}
                onTimeUpdate={keepTime}
                onError={onFailure}
              >
                {t('editor.resource.unsupported.audio')}
              </audio>
            </div>
          )}
        </MediaSurface>
      )}
    </ResourcePreviewState>
  );
}
