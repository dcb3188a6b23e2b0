import { indentService, syntaxTree } from '@codemirror/language';
import { closestNode } from '../../syntax/closest-node.ts';

/** A new line of HTML begins below the one above: what is indented further may turn into code. */
export const htmlIndentation = indentService.of((context, position) => {
  const inner = syntaxTree(context.state).resolveInner(position, -1);
  const block = closestNode(inner, ({ name }) => /^HTML(?:Flow|Block)$/.test(name));
  return block ? context.lineIndent(position, -1) : undefined;
});
