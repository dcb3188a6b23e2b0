import { ensureSyntaxTree, syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import type { SyntaxNode, Tree } from '@lezer/common';

const MAX_PARSING_MS = 200;
/** No block that somebody edits is longer. */
const AHEAD = 100_000;

/** For keys that change all of a block: on a busy machine the parser may not have come to its end yet. */
export function readTreeAround(state: EditorState, position: number): Tree {
  const to = Math.min(state.doc.length, position + AHEAD);
  return ensureSyntaxTree(state, to, MAX_PARSING_MS) ?? syntaxTree(state);
}

/** The node itself, or the innermost one around it, that is asked for. */
export function closestNode(
  node: SyntaxNode | null,
  isWanted: (node: SyntaxNode) => boolean,
): SyntaxNode | null {
  let closest = node;
  while (closest && !isWanted(closest)) closest = closest.parent;
  return closest;
}

export function isFencedCode({ name }: SyntaxNode): boolean {
  return name === 'FencedCode';
}

/** Its letters are the source of something: in it, no line is a list or a quote. */
export function isSourceBlock({ name }: SyntaxNode): boolean {
  return /^(?:FencedCode|CodeBlock|HTMLBlock|HTMLFlow|MathBlock)$/.test(name);
}
