/*
 * The one answer to which addresses of a document may be opened. Whoever opens one takes the returned form, never what
 * stood in the document, so that nothing is checked in one spelling and opened in another.
 */

const SAFE_PROTOCOLS: ReadonlySet<string> = new Set(['http:', 'https:', 'mailto:']);
const RELATIVE_PREFIXES = ['#', '/', './', '../'];
const REFERENCE = /&(?:#(\d+)|#x([\da-f]+)|([a-z][a-z\d]+));/gi;
const NAMED_CHARACTERS: Readonly<Record<string, string>> = {
  amp: '&',
  apos: "'",
  gt: '>',
  lt: '<',
  nbsp: '\u00a0',
  quot: '"',
};
// oxlint-disable-next-line no-control-regex -- they are what is looked for
export const CONTROL_CHARACTER = /[\0-\x1f\x7f]|%(?:[01][\da-f]|7f)/i;

/** Null for whatever is not plainly harmless. */
export function getSafeMarkdownHref(href: string): string | null {
  const decoded = decodeHtmlHrefEntities(href);
  if (CONTROL_CHARACTER.test(decoded)) return null;
  const target = decoded.trim();
  if (target === '' || target.startsWith('//')) return null;
  if (RELATIVE_PREFIXES.some((prefix) => target.startsWith(prefix))) return target;

  const scheme = /^[a-z][a-z\d+.-]*:/i.exec(target)?.[0].toLowerCase();
  if (scheme === undefined) {
    const isDisguised = /^[a-z][a-z\d+.-]*\s+:/i.test(target) || /[\s<>"'`]/.test(target);
    return isDisguised ? null : target;
  }
  if (!SAFE_PROTOCOLS.has(scheme)) return null;
  // "http:notes" would be taken for a place in the application if it were read relative to that.
  if (scheme !== 'mailto:' && !/^https?:\/\//i.test(target)) return null;
  const address = URL.parse(target);
  const isOpen = address !== null && address.username === '' && address.password === '';
  return isOpen && SAFE_PROTOCOLS.has(address.protocol) ? address.href : null;
}

export function isSafeHref(href: string): boolean {
  return getSafeMarkdownHref(href) !== null;
}

/** Once: what a decoded reference spells out stays text. */
export function decodeHtmlHrefEntities(text: string): string {
  return text.replace(REFERENCE, (whole, decimal?: string, hexadecimal?: string, name?: string) => {
    if (name !== undefined) return NAMED_CHARACTERS[name.toLowerCase()] ?? whole;
    const code = decimal === undefined ? Number.parseInt(hexadecimal!, 16) : Number.parseInt(decimal, 10);
    const isCharacter = code > 0 && code <= 0x10ffff && !(code >= 0xd800 && code <= 0xdfff);
    return isCharacter ? String.fromCodePoint(code) : '\ufffd';
  });
}
