import { MISSING_PICTURE } from '../packages/missing-picture.ts';
import type { WordNode } from './word-model.ts';

/** Charts and diagrams, which the renderer doesn't know, become pictures that are missing. */
export function markUnknownDrawings(node: WordNode): void {
  if (node.type === 'drawing' && node.children?.length === 0) {
    node.children.push({ type: 'image', cssStyle: { width: '100%', height: '100%' } });
  }
  node.children?.forEach(markUnknownDrawings);
}

/** After all that can't be shown has lost its address. */
export function showMissingPictures(pages: ParentNode): void {
  for (const picture of pages.querySelectorAll<HTMLImageElement>('img:not([src])')) {
    picture.src = `data:image/svg+xml,${encodeURIComponent(MISSING_PICTURE)}`;
  }
}
