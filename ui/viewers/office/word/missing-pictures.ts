import { MISSING_PICTURE } from '../packages/missing-picture.ts';

/** After all that can't be shown has lost its address. */
export function showMissingPictures(pages: ParentNode): void {
  for (const picture of pages.querySelectorAll<HTMLImageElement>('img:not([src])')) {
    picture.src = `data:image/svg+xml,${encodeURIComponent(MISSING_PICTURE)}`;
  }
}
