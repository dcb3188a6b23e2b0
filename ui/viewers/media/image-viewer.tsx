/*
 * Shows a picture once it has been checked, loaded and, where possible, decoded. The address is
 * first tested for an endless picture, and the image gets its source only after that; its load
 * event then tests the dimensions. Either test, or an error of the element, ends in the failure
 * report of the surrounding surface, while success unhides the image.
 */
import { useEffect, useEffectEvent, useRef, type ReactNode } from 'react';
import { isTooLargeToDraw } from '#shared/files/drawable-picture.ts';
import { isEndlessPicture } from '../../core/endless-picture.ts';
import {
  MediaSurface,
  ResourcePreviewState,
  type MediaReport,
  type ResourceViewerProps,
} from './resource-preview-state.tsx';

/** So much higher than wide: a whole page of the web, which nobody can read when it is fitted into the pane. */
const LONG_PICTURE = 3;

export function ImageResourceViewer(props: ResourceViewerProps): ReactNode {
  return (
    <ResourcePreviewState {...props} kind="image">
      {(fileUrl) => (
        <MediaSurface {...props} kind="image" fileUrl={fileUrl}>
          {(report) => <Picture key={fileUrl} fileUrl={fileUrl} name={props.document.name} {...report} />}
        </MediaSurface>
      )}
    </ResourcePreviewState>
  );
}

interface PictureProps extends Pick<MediaReport, 'isReady' | 'onReady' | 'onFailure'> {
  readonly fileUrl: string;
  readonly name: string;
}

function Picture({ fileUrl, name, isReady, onReady, onFailure }: PictureProps): ReactNode {
  const image = useRef<HTMLImageElement>(null);
  // The source is set here and not in the markup, so that the image doesn't begin to load before
  // the test has answered.
  const load = useEffectEvent(async () => {
    if (await isEndlessPicture(fileUrl)) onFailure();
    else if (image.current) image.current.src = fileUrl;
  });
  // Running once is enough, since the parent keys this component by address and so mounts a new
  // one for another file.
  useEffect(() => void load(), []);
  return (
    <img
      ref={image}
      alt={name}
      decoding="async"
      hidden={!isReady}
      onLoad={({ currentTarget }) => {
        const { naturalWidth: width, naturalHeight: height } = currentTarget;
        if (isTooLargeToDraw({ width, height })) onFailure();
        else void showWhole(currentTarget, onReady);
      }}
      onError={onFailure}
    />
  );
}

/** Not from top to bottom, as it is decoded. */
async function showWhole(image: HTMLImageElement, onReady: () => void) {
  await image.decode().catch(() => {}); // it may still be shown
  // At a width of 1000, a height of 3001 is long and 3000 is still usual.
  image.dataset['shape'] = image.naturalHeight > LONG_PICTURE * image.naturalWidth ? 'long' : 'usual';
  onReady();
}
