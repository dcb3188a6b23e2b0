import type { ReactNode, SyntheticEvent } from 'react';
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
              onLoad={(event) => void showWhole(event, onReady)}
              onError={onFailure}
            />
          )}
        </MediaSurface>
      )}
    </ResourcePreviewState>
  );
}

/** Not from top to bottom, as it is decoded. */
async function showWhole({ currentTarget: image }: SyntheticEvent<HTMLImageElement>, onReady: () => void) {
  await image.decode().catch(() => {}); // a huge one may still be shown
  image.dataset['shape'] = image.naturalHeight > LONG_PICTURE * image.naturalWidth ? 'long' : 'usual';
  onReady();
}
