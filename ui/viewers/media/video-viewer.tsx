import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { MediaSurface, ResourcePreviewState, type ResourceViewerProps } from './resource-preview-state.tsx';
import { useKeptTime } from './use-kept-time.ts';

export function VideoResourceViewer(props: ResourceViewerProps): ReactNode {
  const { t } = useLocalization();
  const { restoreTime, keepTime } = useKeptTime();
  return (
    <ResourcePreviewState {...props} kind="video">
      {(fileUrl) => (
        <MediaSurface {...props} kind="video" fileUrl={fileUrl}>
          {({ onReady, onFailure, onUnseen }) => (
            // The address stands on the player itself: told the type of a telephone's film, the browser doesn't try it.
            // oxlint-disable-next-line jsx-a11y/media-has-caption -- a file of the user's own
            <video
              key={fileUrl}
              src={fileUrl}
              aria-label={props.document.name}
              controls
              preload="auto"
              onLoadedMetadata={restoreTime}
              onTimeUpdate={keepTime}
              onLoadedData={({ currentTarget }) => {
                // Of a film that it can't decode the browser plays the sound, and tells of no failure.
                if (currentTarget.videoWidth === 0) onUnseen();
                requestAnimationFrame(onReady); // a film that stands still tells of no frame
              }}
              onError={onFailure}
            >
              {t('editor.resource.unsupported.video')}
            </video>
          )}
        </MediaSurface>
      )}
    </ResourcePreviewState>
  );
}
