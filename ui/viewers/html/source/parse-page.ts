import {
  defaultTreeAdapter as tree,
  parse,
  type DefaultTreeAdapterMap,
  type DefaultTreeAdapterTypes as Tree,
  type ParserOptions,
} from 'parse5';

/** Besides the elements that stand in the text; old pages leave some open. */
const MOST_REPEATED = 50_000;
/** How many letters of attributes weigh as much as an element. */
const ELEMENT_WEIGHT = 40;

/**
 * What a page leaves open is opened anew in each paragraph, so a few lines can stand for millions of elements. Null for
 * such a page, which would stop the window.
 */
export function parsePage(
  text: string,
  options: ParserOptions<DefaultTreeAdapterMap> = {},
): Tree.Document | null {
  const most = text.length + ELEMENT_WEIGHT * (text.split('<').length + MOST_REPEATED);
  let weight = 0;
  const createElement: typeof tree.createElement = (tagName, namespace, attributes) => {
    weight += ELEMENT_WEIGHT;
    for (const { name, value } of attributes) weight += name.length + value.length;
    if (weight > most) throw new RangeError('The page has too many elements.');
    return tree.createElement(tagName, namespace, attributes);
  };
  try {
    return parse(text, { ...options, treeAdapter: { ...tree, createElement } });
  } catch (error) {
    if (weight > most) return null;
    throw error;
  }
}
