/*
 * Reads the named styles of an OpenDocument workbook and turns those of cells into the same style
 * objects that other code draws from. Both XML parts are read into one map first, and only then
 * are properties looked up, each style taking over what its parents have. Cell styles are made
 * when a cell first asks for them and are then known by their place in the styles array. That
 * array grows with getCellStyle, so it is complete only after the last cell has asked.
 */
import type { OfficePackage } from '../packages/office-package.ts';
import { ENOUGH, parseXml } from '../packages/parse-xml.ts';
import { cleanFontFamily, readRgb, toFontPixels } from './read-look.ts';
import type { SpreadsheetCellBorder, SpreadsheetCellStyle } from './workbook-model.ts';

type Properties = Readonly<Record<string, string>>;

/** The styles of a workbook in the open format, by their kind and name. */
export interface OpenDocumentStyles {
  /** What cells refer to; the first is the ordinary one. */
  readonly styles: readonly SpreadsheetCellStyle[];
  /** Its place in those. */
  readonly getCellStyle: (name: string | undefined) => number;
  /** Without the prefixes of their names. */
  readonly getProperties: (family: string, name: string | undefined) => Properties;
  /** Whether such cells show dates in the short form of whoever reads them. */
  readonly hasShortDates: (name: string | undefined) => boolean;
  /** In pixels. */
  readonly getLength: (family: string, name: string | undefined, property: string) => number | null;
}

interface RawStyle {
  readonly parent: string | undefined;
  readonly properties: Record<string, string>;
}

const PIXELS: Readonly<Record<string, number>> = {
  px: 1,
  pt: 4 / 3,
  pc: 16,
  in: 96,
  cm: 96 / 2.54,
  mm: 96 / 25.4,
};
/** More are not written by any program. */
const MAX_STYLES = 65_536;
const DEFAULT_STYLE = 'Default';

export async function readOpenDocumentStyles(opened: OfficePackage): Promise<OpenDocumentStyles> {
  // The key is family and name together, as a column and a cell may have styles of the same name.
  const raw = new Map<string, RawStyle>();
  const shortDates = new Set<string | undefined>();
  for (const part of ['styles.xml', 'content.xml']) {
    // oxlint-disable-next-line no-await-in-loop -- those of the content come last
    await readStyles(opened, part, raw, shortDates);
  }

  // The parent's properties are spread first, so a style's own value wins: a bold parent and a
  // child with a normal weight give normal. An unknown name gives no properties. The depth ends a
  // chain of parents that leads back to itself.
  function getProperties(family: string, name: string | undefined, depth = 0): Properties {
    const style = raw.get(`${family}:${name}`);
    if (!style || depth > 16) return {};
    return { ...getProperties(family, style.parent, depth + 1), ...style.properties };
  }
  // Made before any cell asks, so that place 0 is the ordinary style, also for cells without a
  // name.
  const styles = [createCellStyle(getProperties('table-cell', DEFAULT_STYLE))];
  const known = new Map<string | undefined, number>([
    [undefined, 0],
    [DEFAULT_STYLE, 0],
  ]);
  return {
    styles,
    getProperties,
    hasShortDates: (name) => shortDates.has(getProperties('table-cell', name)['data-style-name']),
    getLength: (family, name, property) => readLength(getProperties(family, name)[property]),
    getCellStyle(name) {
      // Place 0 is a valid answer, which ?? keeps and || would not. A name without a style gets an
      // entry too, with nothing in it.
      const found = known.get(name) ?? styles.push(createCellStyle(getProperties('table-cell', name))) - 1;
      known.set(name, found);
      return found;
    },
  };
}

async function readStyles(
  opened: OfficePackage,
  part: string,
  styles: Map<string, RawStyle>,
  shortDates: Set<string | undefined>,
): Promise<void> {
  // The style whose element is open; the properties that follow belong to it.
  let style: RawStyle | null = null;
  let dates: string | undefined;
  await parseXml(opened.readPieces(part), {
    open(name, attributes, parents) {
      // The styles stand before the body, so the cells need not be read here.
      if (name === 'body') throw ENOUGH;
      if (name === 'date-style') {
        dates = attributes['style:name'];
        if (attributes['number:automatic-order'] === 'true') shortDates.add(dates);
      }
      // A date style with an hour or a month written as a word is not a short date, so it is taken
      // out again after its opening tag has put it in.
      if (name === 'hours' || attributes['number:textual'] === 'true') shortDates.delete(dates);
      if (name === 'style') {
        const { 'style:family': family, 'style:name': label, 'style:parent-style-name': parent } = attributes;
        const { 'style:data-style-name': format } = attributes;
        // The name of the data format is kept among the properties, so that it passes from parent
        // to child like the others.
        style = { parent, properties: format === undefined ? {} : { 'data-style-name': format } };
        // The same key replaces the earlier style. Beyond the limit nothing more is stored, and
        // what is there stays.
        if (styles.size < MAX_STYLES) styles.set(`${family}:${label}`, style);
      }
      // Only property elements directly inside a style count, not those of elements nested deeper.
      if (!style || parents.at(-1) !== 'style' || !name.endsWith('-properties')) return;
      for (const [key, value] of Object.entries(attributes)) {
        // Cuts off the prefix: fo:font-size becomes font-size. A name without a colon stays whole,
        // since -1 + 1 is 0. The several property elements of a style share one record.
        style.properties[key.slice(key.indexOf(':') + 1)] = value;
      }
    },
    close(name) {
      if (name === 'style') style = null;
    },
  });
}

function createCellStyle(properties: Properties): SpreadsheetCellStyle {
  const { 'text-align': align, 'vertical-align': vertical } = properties;
  const backgroundColor = readRgb(properties['background-color']);
  const color = readRgb(properties['color']);
  const fontFamily = cleanFontFamily(properties['font-name'] ?? properties['font-family'] ?? '');
  // In pixels like every length here, and turned back into points for toFontPixels below: 12pt is
  // 16 here and 12 there. A size in percent is null and left out.
  const fontSize = readLength(properties['font-size']);
  // Alignment that comes from the type of the value is left unset, as is a word that is not in
  // this table.
  const horizontalAlign = (
    { start: 'left', end: 'right', left: 'left', right: 'right', center: 'center' } as const
  )[properties['text-align-source'] === 'value-type' ? '' : (align ?? '')];
  return {
    ...(backgroundColor !== null && { backgroundColor }),
    ...(color !== null && { color }),
    ...(fontFamily !== '' && { fontFamily }),
    ...(fontSize !== null && { fontSize: toFontPixels((fontSize * 3) / 4) }),
    ...(properties['font-weight'] === 'bold' && { bold: true }),
    ...(properties['font-style'] === 'italic' && { italic: true }),
    ...((properties['text-underline-style'] ?? 'none') !== 'none' && { underline: true }),
    ...(properties['wrap-option'] === 'wrap' && { wrapText: true }),
    ...(horizontalAlign && { horizontalAlign }),
    ...((vertical === 'top' || vertical === 'middle' || vertical === 'bottom') && {
      verticalAlign: vertical,
    }),
    ...readBorder('borderTop', properties['border-top'] ?? properties['border']),
    ...readBorder('borderRight', properties['border-right'] ?? properties['border']),
    ...readBorder('borderBottom', properties['border-bottom'] ?? properties['border']),
    ...readBorder('borderLeft', properties['border-left'] ?? properties['border']),
  };
}

/** Of “0.74pt solid #000000”. */
function readBorder(side: string, text = 'none'): Readonly<Record<string, SpreadsheetCellBorder>> {
  // With “none” there is neither a length nor a colour, so the side is left out of the style
  // altogether.
  const [width = '', kind = '', rgb] = text.split(' ');
  const [pixels, color] = [readLength(width), readRgb(rgb)];
  if (pixels === null || color === null) return {};
  // Compares the end of the word, so fine-dashed is dashed. Every other kind is drawn solid.
  const style = (['dashed', 'dotted', 'double'] as const).find((known) => kind.endsWith(known)) ?? 'solid';
  // The example above is 0.99 pixels and becomes 1. Thinner lines are also 1, so that they do not
  // vanish, and 5pt would be 7 but stops at 3.
  return { [side]: { color, style, width: Math.max(1, Math.min(Math.round(pixels), 3)) } };
}

function readLength(text: string | undefined): number | null {
  // Without a match or with an unknown unit the product is NaN, and the answer null. So 1in gives
  // 96, while a negative length or a bare number gives null.
  const [, digits, unit] = /^([\d.]+)([a-z]{2})$/.exec(text ?? '') ?? [];
  const pixels = Number(digits) * (PIXELS[unit ?? ''] ?? Number.NaN);
  return Number.isFinite(pixels) ? pixels : null;
}
