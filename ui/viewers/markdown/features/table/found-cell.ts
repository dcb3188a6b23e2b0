import { foundPlace } from '../../../text/text-view-find-adapter.ts';
import { findBlockElement, findDrawnBlock } from '../../blocks/block-edges.ts';
import { embeddedEdit } from '../../contract/embedded-edit.ts';
import { getMarkdownReveal } from '../../live-preview/reveal-state.ts';
import { getMarkdownPlansInRange } from '../../plans/plans-in-range.ts';

/** What a table gets when this range of it was found. One that selects it in a cell prevents it. */
export const FOUND_CELL_EVENT = 'marrovek:found-cell';

/**
 * Whoever has found something in a table writes on in its cell. While they look for it, they see the source, where Tab and
 * Enter would tear the row.
 */
export const foundCell = foundPlace.of((view) => {
  const { state } = view;
  const { from, to, anchor, head } = state.selection.main;
  const table = getMarkdownPlansInRange(state, from, from).find(
    ({ plan }) => plan.presentation === 'blockAtom' && plan.embed.kind === 'table',
  );
  if (!table || from === to || state.readOnly || getMarkdownReveal(state).source) return false;
  const position = table.plan.sourceRange.from;
  view.dispatch({ selection: { anchor: position }, annotations: embeddedEdit.of(true) }); // draws the table
  const block = findDrawnBlock(view.state, position);
  const element = block && findBlockElement(view, block);
  const event = new CustomEvent(FOUND_CELL_EVENT, { detail: { from, to }, cancelable: true });
  if (element?.dispatchEvent(event) === false) return true;
  view.dispatch({ selection: { anchor, head } });
  return false;
});
