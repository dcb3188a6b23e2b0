import {
  defaultTreeAdapter as tree,
  parse,
  type DefaultTreeAdapterMap,
  type DefaultTreeAdapterTypes as Tree,
  type ParserOptions,
} from 'parse5';

/** Besides the elements that stand in the text; old pages leave some open. */
const MOST_REPEATED = 50_000;

/**
 * What a page leaves open is opened anew in each paragraph, so a few lines can stand for millions of elements. Null for
 * such a page, which would stop the window.
 */
export function parsePage(
  text: string,
  options: ParserOptions<DefaultTreeAdapterMap> = {},
): Tree.Document | null {
  const most = text.split('<').length + MOST_REPEATED;
  let count = 0;
  const createElement: typeof tree.createElement = (...element) => {
    count += 1;
    if (count > most) throw new RangeError('The page has too many elements.');
    return tree.createElement(...element);
  };
  try {
    return parse(text, { ...options, treeAdapter: { ...tree, createElement } });
  } catch (error) {
    if (count > most) return null;
    throw error;
  }
}
