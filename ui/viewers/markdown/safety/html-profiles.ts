import { getSafeMarkdownHref } from './href-policy.ts';
import { readSafeStyle } from './style-policy.ts';

/*
 * The one list of the HTML that a document may show: elements, their attributes, and how each value may read. What is
 * not on it does not reach the page.
 */

/** Within the text of a document, or as a block of its own. */
type HtmlMode = 'inline' | 'block';

/** The value as it may be written; null leaves the attribute out. */
type ReadValue = (value: string) => string | null;
type Attributes = Readonly<Record<string, ReadValue>>;

const asWritten: ReadValue = (value) => value;
const present: ReadValue = () => '';
const align = { align: oneOf('left', 'center', 'right') };
const cell = { ...align, colspan: upTo(99), rowspan: upTo(99) };
const size = { width: readSize, height: readSize };
const link = { rel: readRelations, target: (value: string) => (value.trim() === '_blank' ? '_blank' : null) };

const EVERYWHERE = new Map<string, ReadValue>([
  ['aria-label', asWritten],
  ['class', (value) => scopeNames(value.trim().split(/\s+/))],
  ['dir', oneOf('ltr', 'rtl', 'auto')],
  ['id', (value) => (/\s/.test(value.trim()) ? null : scopeNames([value.trim()]))],
  ['lang', asWritten],
  ['title', asWritten],
]);

const TEXT = elements('abbr b br cite code del em i kbd mark q rp rt ruby s small span strong sub sup u', {
  a: link,
  time: { datetime: asWritten },
});

/** Their sources go to the broker of pictures; none of them is an attribute here. */
const MEDIA = elements('', {
  img: { alt: asWritten, ...size },
  source: { type: (value) => /^video\/[a-z\d.+-]+$/.exec(value.trim().toLowerCase())?.[0] ?? null },
  video: {
    controls: present,
    loop: present,
    muted: present,
    playsinline: present,
    preload: oneOf('none', 'metadata'),
    ...size,
  },
});

const INLINE = new Map([...TEXT, ['img', MEDIA.get('img')!]]);

const BLOCK = new Map([
  ...TEXT,
  ...MEDIA,
  ...elements('article dd dl dt hr li ol pre section summary table tbody tfoot thead tr ul', {
    ...Object.fromEntries(
      ['blockquote', 'caption', 'div', 'figcaption', 'figure', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'p'].map(
        (name) => [name, align],
      ),
    ),
    details: { open: present },
    td: cell,
    th: cell,
  }),
]);

const SOURCES: Readonly<Record<string, readonly string[]>> = {
  img: ['src', 'srcset'],
  source: ['src'],
  video: ['src', 'poster'],
};

/** What is left of an element's attributes. */
export interface SafeHtmlAttributes {
  readonly attributes: Readonly<Record<string, string>>;
  /** What it would load, as it was written. */
  readonly sources: Readonly<Partial<Record<'src' | 'srcset' | 'poster', string>>>;
  /** What was left out. */
  readonly omitted: readonly string[];
}

/** A text says why the element must not be shown at all. */
export function readSafeHtmlElement(
  tagName: string,
  authored: Iterable<{ readonly name: string; readonly value: string | null }>,
  mode: HtmlMode,
): SafeHtmlAttributes | string {
  const own = (mode === 'inline' ? INLINE : BLOCK).get(tagName);
  if (!own) return `<${tagName}> is not supported`;
  const attributes: Record<string, string> = {};
  const sources: Record<string, string> = {};
  const omitted: string[] = [];
  const seen = new Set<string>();

  for (const { name, value } of authored) {
    const isRepeated = seen.has(name);
    seen.add(name);
    if (!isRepeated && name === 'href' && tagName === 'a') {
      // The page itself never follows a link: the editor does, when somebody asks for it.
      const href = getSafeMarkdownHref(value ?? '');
      if (href === null) return 'unsafe link URL is not supported';
      Object.assign(attributes, { 'data-md-href': href, role: 'link', tabindex: '0' });
    } else if (!isRepeated && SOURCES[tagName]?.includes(name) && value?.trim()) {
      sources[name] = value;
    } else if (!isRepeated && name === 'style') {
      const style = readSafeStyle(value ?? '', mode === 'block' && !MEDIA.has(tagName));
      if (style.text !== '') attributes['style'] = style.text;
      omitted.push(...style.omitted);
    } else {
      const read = isRepeated ? undefined : (own.get(name) ?? EVERYWHERE.get(name));
      const isReadable = read !== undefined && (value !== null || read === present);
      const safe = isReadable ? read(value ?? '') : null;
      if (safe === null) omitted.push(`attribute "${name}"`);
      else attributes[name] = safe;
    }
  }
  return { attributes, sources, omitted };
}

function elements(plain: string, special: Readonly<Record<string, Attributes>>) {
  return new Map<string, ReadonlyMap<string, ReadValue>>([
    ...(plain === '' ? [] : plain.split(' ')).map((name) => [name, new Map()] as const),
    ...Object.entries(special).map(([name, own]) => [name, new Map(Object.entries(own))] as const),
  ]);
}

function oneOf(...words: readonly string[]): ReadValue {
  return (value) => words.find((word) => word === value.trim().toLowerCase()) ?? null;
}

function upTo(most: number): ReadValue {
  return (value) => (/^[1-9]\d*$/.test(value.trim()) && Number(value) <= most ? value.trim() : null);
}

/** In pixels, or a part of the block's width. */
function readSize(value: string): string | null {
  return /^(?:[1-9]\d{0,3}(?:px)?|(?:100|[1-9]\d?)%)$/.exec(value.trim())?.[0] ?? null;
}

const RELATIONS = ['nofollow', 'noopener', 'noreferrer'];

function readRelations(value: string): string | null {
  const written = new Set(value.toLowerCase().split(/\s+/));
  return RELATIONS.filter((relation) => written.has(relation)).join(' ') || null;
}

/** Never one of the application's own names. */
function scopeNames(names: readonly string[]): string | null {
  const free = names.filter((name) => /^(?!cm-|mv-|md-doc-)[a-z_][\w-]*$/i.test(name));
  return free.map((name) => `md-doc-${name}`).join(' ') || null;
}
