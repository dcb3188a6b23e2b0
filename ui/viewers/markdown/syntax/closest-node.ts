import type { SyntaxNode } from '@lezer/common';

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
