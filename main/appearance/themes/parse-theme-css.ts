import { CssSyntaxError, parse, type ChildNode, type Root } from 'postcss';
import { describeError } from '#shared/describe-error.ts';
import { requireContainedText } from './css-tokens.ts';

/**
 * The tree of a style sheet, without comments and in one notation: what was checked in it is what will be written.
 * `sourcePath` names the file in messages, and for those who resolve paths from it.
 */
export function parseThemeCss(css: string, sourcePath: string): Root {
  try {
    // An absolute name is kept as it is. A theme's source map could name any file, so none is read.
    const root = parse(css, { from: `/${sourcePath}`, map: false });
    root.nodes = normalizeNodes(root.nodes);
    return root;
  } catch (error) {
    const place = error instanceof CssSyntaxError ? `${sourcePath}:${error.line}:${error.column}: ` : '';
    const reason = error instanceof CssSyntaxError ? error.reason : describeError(error);
    throw new TypeError(`Theme CSS could not be parsed: ${place}${reason}`, { cause: error });
  }
}

/** The file in which the node was written, also after it was moved to another tree. */
export function sourcePathOf(node: ChildNode): string {
  return node.source?.input.file?.slice(1) ?? '';
}

function normalizeNodes(nodes: readonly ChildNode[]): ChildNode[] {
  return nodes.filter((node) => {
    node.raws = { before: '\n', after: '\n' };
    try {
      if (node.type === 'decl') {
        node.prop = node.prop.toLowerCase();
        node.value = requireContainedText(node.value);
      } else if (node.type === 'atrule') {
        node.params = requireContainedText(node.params);
      }
    } catch (error) {
      throw node.error(describeError(error));
    }
    if ('nodes' in node && node.nodes) node.nodes = normalizeNodes(node.nodes);
    return node.type !== 'comment';
  });
}
