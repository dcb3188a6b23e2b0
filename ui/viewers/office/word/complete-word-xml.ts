import type { WordModel } from './word-model.ts';

const WORD = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';

/** They only lie around text, which the renderer would leave out with them. */
const WRAPPERS = 'sdtContent sdt customXml smartTag ins moveTo dir bdo'.split(' ');
/** Letters and ends of lines that it does not know under these names. */
const SIGNS = { noBreakHyphen: '\u2011', softHyphen: '\u00ad', cr: null };
const UNKNOWN = [...WRAPPERS, ...Object.keys(SIGNS), 'fldSimple', 'ruby', 'ptab'];

/** Reads the parts of a document again in which the renderer has missed text: forms, fields, moved words, hyphens. */
export function completeWordXml({ parts }: WordModel): void {
  for (const part of parts) {
    const { _xmlDocument: source, path } = part;
    if (!source || !/(?:document|header|footer|footnotes|endnotes)\d*\.xml$/.test(path)) continue;
    if (UNKNOWN.every((name) => source.getElementsByTagNameNS(WORD, name).length === 0)) continue;
    rewrite(source);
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

function unwrap(element: Element): void {
  while (element.firstChild) element.before(element.firstChild);
  element.remove();
}
