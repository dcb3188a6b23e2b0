import { StateEffect } from '@codemirror/state';
import type { SourceRange } from './elements.ts';

export interface MarkdownRevealedSourceRange extends SourceRange {
  readonly presentation: 'inline' | 'block';
}

/** Opens the source of one picture, formula or block, or closes it with null. */
export const markdownRevealedSourceEffect = StateEffect.define<MarkdownRevealedSourceRange | null>();
