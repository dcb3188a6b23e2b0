import type { ReactNode } from 'react';
import { isTooLargeToDraw } from '#shared/files/drawable-picture.ts';
import { MediaSurface, ResourcePreviewState, type ResourceViewerProps } from './resource-preview-state.tsx';

/** So much higher than wide: a whole page of the web, which nobody can read when it is fitted into the pane. */
const LONG_PICTURE = 3;

export function ImageResourceViewer(props: ResourceViewerProps): ReactNode {
  return (
    <ResourcePreviewState {...props} kind="image">
      {(fileUrl) => (
        <MediaSurface {...props} kind="image" fileUrl={fileUrl}>
          {({ isReady, onReady, onFailure }) => (
            <img
              key={fileUrl}
              src={fileUrl}
              alt={props.document.name}
              decoding="async"
              hidden={!isReady}
              onLoad={({ currentTarget }) => {
                const { naturalWidth: width, naturalHeight: height } = currentTarget;
                if (isTooLargeToDraw({ width, height })) onFailure();
                else void showWhole(currentTarget, onReady);
              }}
              onError={onFailure}
            />
          )}
        </MediaSurface>
      )}
    </ResourcePreviewState>
  );
}

/** Not from top to bottom, as it is decoded. */
async function showWhole(image: HTMLImageElement, onReady: () => void) {
  await image.decode().catch(() => {}); // it may still be shown
  image.dataset['shape'] = image.naturalHeight > LONG_PICTURE * image.naturalWidth ? 'long' : 'usual';
  onReady();
}
