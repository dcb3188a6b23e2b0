import { CONTROL_CHARACTER } from './href-policy.ts';

/*
 * What a document may show by naming an address. A document never brings a right to a file along: it names a file, and
 * the host finds it. From outside come only pictures, without credentials.
 */

export type MarkdownAssetKind = 'image' | 'video';

export type MarkdownAssetPolicyResult =
  /** Can be shown as it is. */
  | { readonly kind: 'address'; readonly url: string }
  /** The host has to find the file. */
  | { readonly kind: 'file' };

/** In base64, which takes four letters for three bytes. */
const MARKDOWN_ASSET_MAX_DATA_URL_LENGTH = (2 * 1024 * 1024 * 4) / 3 + 100;
const RASTER_IMAGE = /^data:image\/(?:apng|avif|bmp|gif|jpeg|png|webp|x-icon)(?:;[^,]*)?,/i;

const KINDS = {
  image: /\.(?:apng|avif|bmp|gif|ico|jpe?g|png|svg|webp)$/i,
  video: /\.(?:3g2|3gpp?|m4v|mov|mp4|ogv|qt|webm)$/i,
} as const;

/** Null for what may not be shown. */
export function evaluateMarkdownAssetHref(
  href: string,
  kind: MarkdownAssetKind,
): MarkdownAssetPolicyResult | null {
  const target = href.trim();
  const named = classifyMarkdownMediaTarget(target);
  if (target === '' || target.startsWith('#') || target.startsWith('//')) return null;
  if (!/^[a-z][a-z\d+.-]*:/i.test(target)) {
    return CONTROL_CHARACTER.test(target) || (named ?? kind) !== kind ? null : { kind: 'file' };
  }
  const isPicture = kind === 'image' && /^(?:data|https):/i.test(target);
  const isSafe = isPicture && named !== 'video' && isSafeAssetUrl(target, kind);
  return isSafe ? { kind: 'address', url: target } : null;
}

/** Whether the page may load what the host has found. */
export function isSafeAssetUrl(url: string, kind: MarkdownAssetKind): boolean {
  if (CONTROL_CHARACTER.test(url)) return false;
  if (/^data:/i.test(url)) {
    return kind === 'image' && url.length <= MARKDOWN_ASSET_MAX_DATA_URL_LENGTH && RASTER_IMAGE.test(url);
  }
  if (!/^https:/i.test(url)) return /^(?:blob|marrovek-local):/i.test(url);
  const address = URL.parse(url);
  return address !== null && address.username === '' && address.password === '';
}

/** By the end of its name; null for anything else, and for formats that the page cannot show. */
export function classifyMarkdownMediaTarget(target: string): MarkdownAssetKind | null {
  const [name = ''] = target.split(/[?#]/, 1);
  if (KINDS.image.test(name.trim())) return 'image';
  return KINDS.video.test(name.trim()) ? 'video' : null;
}
