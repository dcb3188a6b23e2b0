import { syntaxTreeAvailable } from '@codemirror/language';
import { ViewPlugin } from '@codemirror/view';
import { getDataResourceName } from '../../../core/data-resource-path.ts';
import type { MarkdownWikiLinkResolvedTarget } from '../../markdown-workspace.ts';
import { scrollTextViewIntoView } from '../../text/navigation-intent.ts';
import { markdownDocumentPathFacet } from '../contract/host-context.ts';
import { getMarkdownFragmentPosition } from './fragment-targets.ts';
import { isNamed } from './link-targets.ts';

/*
 * A link may lead to a heading of another document. Its editor goes there as soon as it is open and has read so far.
 */

interface WantedHeading {
  readonly target: MarkdownWikiLinkResolvedTarget;
  readonly heading: string;
  /** The document may not exist, or its reader may stay elsewhere. */
  readonly until: number;
}

const PATIENCE_MS = 10_000;

let wanted: WantedHeading | null = null;
const editors = new Set<() => void>();

export function wantHeading(target: MarkdownWikiLinkResolvedTarget): void {
  const { heading } = target;
  wanted = heading ? { target, heading, until: performance.now() + PATIENCE_MS } : null;
  for (const look of editors) look();
}

/** A document that had to be looked for is known by its name alone. */
function isAt(
  { candidatePaths, unreadFolders, name }: MarkdownWikiLinkResolvedTarget,
  path: string,
): boolean {
  return (
    candidatePaths.includes(path) || (unreadFolders.length > 0 && isNamed(getDataResourceName(path), name))
  );
}

export const markdownWantedHeading = ViewPlugin.define((view) => {
  let frame = 0;

  function look(): void {
    const { state } = view;
    if (wanted && performance.now() > wanted.until) wanted = null;
    if (!wanted || !isAt(wanted.target, state.facet(markdownDocumentPathFacet))) return;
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
