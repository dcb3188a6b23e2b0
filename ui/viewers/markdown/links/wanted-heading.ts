import { syntaxTreeAvailable } from '@codemirror/language';
import { ViewPlugin } from '@codemirror/view';
import { scrollTextViewIntoView } from '../../text/navigation-intent.ts';
import { markdownDocumentPathFacet } from '../contract/host-context.ts';
import { getMarkdownFragmentPosition } from './fragment-targets.ts';

/*
 * A link may lead to a heading of another document. Its editor goes there as soon as it is open and has read so far.
 */

interface WantedHeading {
  /** One of them is the document. */
  readonly paths: readonly string[];
  readonly heading: string;
  /** The document may not exist, or its reader may stay elsewhere. */
  readonly until: number;
}

const PATIENCE_MS = 10_000;

let wanted: WantedHeading | null = null;
const editors = new Set<() => void>();

/** Null for a link that leads to a whole document. */
export function wantHeading(paths: readonly string[], heading: string | null): void {
  wanted = heading === null ? null : { paths, heading, until: performance.now() + PATIENCE_MS };
  for (const look of editors) look();
}

export const markdownWantedHeading = ViewPlugin.define((view) => {
  let frame = 0;

  function look(): void {
    const { state } = view;
    if (wanted && performance.now() > wanted.until) wanted = null;
    if (!wanted?.paths.includes(state.facet(markdownDocumentPathFacet))) return;
    const position = getMarkdownFragmentPosition(state, wanted.heading);
    if (position !== null) scrollTextViewIntoView(view, position, { y: 'start' });
    if (position !== null || syntaxTreeAvailable(state, state.doc.length)) wanted = null;
  }

  /** Not while the editor updates, and after it has gone back to where its reader was. */
  function lookSoon(): void {
    cancelAnimationFrame(frame);
    if (wanted) frame = requestAnimationFrame(look);
  }

  editors.add(lookSoon);
  lookSoon();
  return {
    update: lookSoon,
    destroy() {
      cancelAnimationFrame(frame);
      editors.delete(lookSoon);
    },
  };
});
