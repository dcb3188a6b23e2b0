import type { WordModel } from './word-model.ts';

const WORD = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006/main';

/** They only lie around text, which the renderer would leave out with them. */
const WRAPPERS = 'sdtContent sdt customXml smartTag ins moveTo dir bdo'.split(' ');
/** Letters and ends of lines that it does not know under these names. */
const SIGNS = { noBreakHyphen: '\u2011', softHyphen: '\u00ad', cr: null };
const UNKNOWN = [...WRAPPERS, ...Object.keys(SIGNS), 'fldSimple', 'ruby', 'ptab'];

/** Reads the parts of a document again in which the renderer has missed something: forms, fields, hyphens, charts. */
export function completeWordXml({ parts }: WordModel): void {
  for (const part of parts) {
    const { _xmlDocument: source, path } = part;
    if (!source || !/(?:document|header|footer|footnotes|endnotes)\d*\.xml$/.test(path)) continue;
    const charts = findCharts(source);
    const isKnown = UNKNOWN.every((name) => source.getElementsByTagNameNS(WORD, name).length === 0);
    if (isKnown && charts.length === 0) continue;
    rewrite(source);
    charts.forEach(replaceWithPicture);
    part.parseXml(source.documentElement);
  }
}

function rewrite(source: XMLDocument): void {
  const find = (name: string): Element[] => Array.from(source.getElementsByTagNameNS(WORD, name));
  const make = (name: string, attributes: Readonly<Record<string, string>> = {}, text = ''): Element => {
    const element = source.createElementNS(WORD, `w:${name}`);
    for (const [key, value] of Object.entries(attributes)) element.setAttributeNS(WORD, `w:${key}`, value);
    element.textContent = text;
    return element;
  };
  const makeRun = (content: Element): Element => {
    const run = make('r');
    run.append(content);
    return run;
  };

  for (const field of find('fldSimple')) {
    const instruction = field.getAttributeNS(WORD, 'instr') ?? '';
    const sign = (fldCharType: string): Element => makeRun(make('fldChar', { fldCharType }));
    field.before(sign('begin'), makeRun(make('instrText', {}, instruction)), sign('separate'));
    field.after(sign('end'));
    unwrap(field);
  }
  // Small letters that tell how the ones below them are read.
  for (const ruby of find('ruby')) {
    const [base] = ruby.getElementsByTagNameNS(WORD, 'rubyBase');
    ruby.parentElement?.replaceWith(...(base?.children ?? []));
  }
  WRAPPERS.flatMap(find).forEach(unwrap);
  for (const [name, text] of Object.entries(SIGNS)) {
    for (const sign of find(name)) sign.replaceWith(text === null ? make('br') : make('t', {}, text));
  }
  // Headers name places between their margins; the renderer knows only tabs with stops.
  for (const tab of find('ptab')) {
    const paragraph = tab.closest('p')!;
    const properties = paragraph.getElementsByTagNameNS(WORD, 'pPr')[0] ?? make('pPr');
    const stops = properties.getElementsByTagNameNS(WORD, 'tabs')[0] ?? make('tabs');
    const val = tab.getAttributeNS(WORD, 'alignment') ?? 'left';
    if (val !== 'left') stops.append(make('tab', { val, pos: val === 'center' ? '50%' : '100%' }));
    properties.append(stops);
    paragraph.prepend(properties);
    tab.replaceWith(make('tab'));
  }
}

/** And diagrams: all drawings but pictures, and but text boxes, which the renderer takes in an older form. */
function findCharts(source: XMLDocument): readonly Element[] {
  return Array.from(source.getElementsByTagNameNS(DRAWING, 'graphicData')).filter(
    (drawing) => drawing.firstElementChild?.localName !== 'pic' && !drawing.closest('Choice'),
  );
}

/** One that is missing has a sign in its place; see `showMissingPictures`. */
function replaceWithPicture(chart: Element): void {
  const size = chart.closest('anchor, inline')?.getElementsByTagNameNS('*', 'extent')[0];
  const [width, height] = ['cx', 'cy'].map((side) => Number(size?.getAttribute(side)));
  chart.innerHTML = `<pic xmlns:a="${DRAWING}"><blipFill><a:blip/></blipFill><spPr><a:xfrm><a:ext cx="${width}" cy="${height}"/></a:xfrm></spPr></pic>`;
}

function unwrap(element: Element): void {
  while (element.firstChild) element.before(element.firstChild);
  element.remove();
}
