import type { MarkdownPictureModel } from '../../contract/feature-data.ts';
import type { SafeHtmlAttributes } from '../../safety/html-profiles.ts';

/** What an `<img>` shows; null for one that names no picture. */
export function readHtmlPicture({ attributes, sources }: SafeHtmlAttributes): MarkdownPictureModel | null {
  const href = sources.src ?? sources.srcset?.trim().split(/[\s,]/, 1)[0];
  if (!href) return null;
  return {
    alt: attributes['alt'] ?? '',
    title: attributes['title'] ?? null,
    href: href.trim(),
    referenceKind: 'markdown-path',
    width: readPixels(attributes['width']),
    height: readPixels(attributes['height']),
  };
}

/** Null for a part of what is around it. */
function readPixels(size = ''): number | null {
  return size.endsWith('%') ? null : Number.parseInt(size, 10) || null;
}
