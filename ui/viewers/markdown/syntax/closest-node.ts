import { ensureSyntaxTree, syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import type { SyntaxNode, Tree } from '@lezer/common';

/** It takes a fiftieth of that where nothing else runs. */
const MAX_PARSING_MS = 1000;
/** No block that somebody edits is longer. */
const AHEAD = 100_000;

/** For keys: on a busy machine the parser may not have come so far yet. */
export function readTreeTo(state: EditorState, position: number): Tree {
  const to = Math.min(state.doc.length, position);
  return ensureSyntaxTree(state, to, MAX_PARSING_MS) ?? syntaxTree(state);
}

/** For those that change all of a block. */
export function readTreeAround(state: EditorState, position: number): Tree {
  return readTreeTo(state, position + AHEAD);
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

/** Whether the letters there are the source of something: no line is a list or a quote. */
export function isInSourceBlock(state: EditorState, position: number): boolean {
  const isSource = ({ name }: SyntaxNode) =>
    /^(?:FencedCode|CodeBlock|HTMLBlock|HTMLFlow|MathBlock)$/.test(name);
  return closestNode(readTreeTo(state, position).resolveInner(position, -1), isSource) !== null;
}
