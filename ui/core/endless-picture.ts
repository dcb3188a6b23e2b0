/** To draw so many takes longer than a window may stand still. */
const MOST_ELEMENTS = 1_000_000;
/** For a picture with very many rules, until it counts as endless, too. */
const MOST_MS = 2_000;
/** One that has a line end or a tab anywhere is read like one without. */
const DATA_ADDRESS = /^\s*d[\sat]+:/i;
const SVG_ADDRESS = /^\s*data:image\/svg\+xml([^,]*),(.*)/is;
const SVG_ADDRESSES_IN_CSS = /(["'])(data:image\/svg\+xml.*?)\1|\(\s*(data:image\/svg\+xml[^)]*)/gis;
const ESCAPED_CHARACTER = /\\([\da-f]+) |%([\da-f]{2})/gi;

/**
 * Parts of an SVG picture can refer to each other: ten copies of a group that has ten copies of another one, and so on.
 * So a file of 2 KB can stop the window. To be asked before the picture is loaded.
 */
export async function isEndlessPicture(url: string): Promise<boolean> {
  if (!/^marrovek-local:.*\.svg$/i.test(url)) return false;
  const file = await fetch(url)
    .then((response) => response.arrayBuffer())
    .catch(() => new ArrayBuffer()); // whoever shows the picture hears of it
  return isEndlessSvg(new Uint8Array(file));
}

/** The same for a file that has been read. */
export function isEndlessSvg(file: Uint8Array<ArrayBuffer>): boolean {
  return unfoldsWithoutEnd(decodePicture(file));
}

/** The same for an address that holds the picture. */
export function isEndlessAddress(address: string): boolean {
  const [, parameters, data = ''] = SVG_ADDRESS.exec(address.replaceAll(/[\t\n\r]/g, '')) ?? [];
  return parameters !== undefined && unfoldsWithoutEnd(readData(parameters, data));
}

/** The same for the pictures of a style, such as those of a theme's style sheet, as the main process has written it. */
export function hasEndlessPicture(css: string): boolean {
  const addresses = css.matchAll(SVG_ADDRESSES_IN_CSS);
  return addresses.some(([, , quoted, bare = '']) => isEndlessAddress(quoted ?? bare));
}

function readData(parameters: string, data: string): string {
  const text = data.replaceAll(ESCAPED_CHARACTER, (_, inCss?: string, inAddress?: string) =>
    String.fromCharCode(Number.parseInt(inCss ?? inAddress ?? '', 16)),
  );
  try {
    const bytes = /;\s*base64\s*$/i.test(parameters) ? atob(text) : text;
    return decodePicture(Uint8Array.from(bytes, (byte) => byte.charCodeAt(0)));
  } catch {
    return ''; // the browser can't read it either
  }
}

/** As the browser does it, which also takes two bytes for a letter. */
function decodePicture(bytes: Uint8Array<ArrayBuffer>): string {
  const [first, second] = bytes;
  const littleEnd = second === 0xfe || second === 0;
  const bigEnd = first === 0xfe || first === 0;
  return new TextDecoder(littleEnd ? 'utf-16le' : bigEnd ? 'utf-16be' : 'utf-8').decode(bytes);
}

/** Counts what would be drawn: each part as often as others refer to it. */
export function unfoldsWithoutEnd(svg: string): boolean {
  const picture = new DOMParser().parseFromString(svg, 'image/svg+xml');
  const counts = new Map<Element, number>();
  let rules: ReadonlyMap<Element, readonly string[]>;

  function count(element: Element): number {
    const known = counts.get(element);
    if (known !== undefined) return known;
    counts.set(element, 1); // the browser leaves out what refers to itself
    const ids = [...listReferences(element), ...(rules.get(element) ?? [])];
    const references = ids.map((id) => picture.getElementById(id));
    let sum = 1;
    for (const part of [...element.children, ...references]) {
      sum += part ? count(part) : 1;
      if (sum > MOST_ELEMENTS) throw new RangeError('There are too many elements.');
    }
    counts.set(element, sum);
    return sum;
  }

  try {
    rules = readRules(picture);
    count(picture.documentElement);
    return false;
  } catch (error) {
    if (error instanceof RangeError) return true; // also when they lie too deep in each other to be counted
    throw error;
  }
}

/** The ids that an element names. Going through `attributes` would take longer than reading the whole picture. */
function listReferences(element: Element): readonly string[] {
  return element.getAttributeNames().flatMap((name) => {
    const value = element.getAttribute(name)!;
    const isEndless = DATA_ADDRESS.test(value)
      ? isEndlessAddress(value)
      : value.includes('url(') && hasEndlessPicture(value);
    if (isEndless) throw new RangeError('It shows an endless picture.');
    if (!value.includes('#')) return [];
    return /(?:^|:)href$/.test(name) && value.startsWith('#') ? [value.slice(1)] : listAddressedIds(value);
  });
}

/** The ids that its rules name for an element. Programs that draw write the styles of a picture in that way. */
function readRules(picture: Document): ReadonlyMap<Element, readonly string[]> {
  const named = new Map<Element, readonly string[]>();
  const latest = performance.now() + MOST_MS;
  for (const { textContent } of picture.querySelectorAll('style')) {
    if (hasEndlessPicture(textContent)) throw new RangeError('It shows an endless picture.');
    for (const rule of textContent.split('}')) {
      const [selector = '', style = ''] = rule.split('{').slice(-2);
      const ids = listAddressedIds(style);
      if (ids.length === 0) continue;
      for (const element of findElements(picture, selector)) {
        named.set(element, [...(named.get(element) ?? []), ...ids]);
      }
      if (performance.now() > latest) throw new RangeError('There are too many rules.');
    }
  }
  return named;
}

function findElements(picture: Document, selector: string): Iterable<Element> {
  try {
    return picture.querySelectorAll(selector);
  } catch {
    return []; // the browser can't read it either
  }
}

function listAddressedIds(style: string): readonly string[] {
  return Array.from(style.matchAll(/url\(\s*["']?#([^"')\s]+)/g), ([, id = '']) => id);
}
