import { Facet } from '@codemirror/state';
import type { ReactNode } from 'react';

/** Shows a menu or the like above the editor, where blocks themselves can't draw one; null takes it away. */
export type ShowMarkdownOverlay = (overlay: ReactNode) => void;

export const markdownOverlayFacet = Facet.define<ShowMarkdownOverlay, ShowMarkdownOverlay>({
  combine: (hosts) => hosts.at(-1) ?? (() => {}),
});
