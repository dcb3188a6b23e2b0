const MOST_NAMED = 6;

/** ".woff2" is known as WOFF2. The first few say enough. */
export function nameFormats(extensions: readonly string[]): string {
  return extensions
    .slice(0, MOST_NAMED)
    .map((extension) => extension.replace(/^\./, '').toUpperCase())
    .join(' · ');
}
