import { Prec, type EditorState, type SelectionRange } from '@codemirror/state';
import { EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view';
import type { SourceRange } from '../contract/elements.ts';
import { findBlockElement, findDrawnBlock } from './block-edges.ts';

/** What a block gets when undo or redo has changed this range in it. One that takes the caret there prevents it. */
export const BLOCK_HISTORY_EVENT = 'marrovek:block-history';

/**
 * Undo and redo take the caret to what they change, also into a block or out of it: what one doesn't see changes unnoticed,
 * and the next letter would go elsewhere.
 */
export const markdownHistoryPlace = ViewPlugin.define(
  (view) => {
    /** Until the caret is there. */
    let changed: SourceRange | null = null;

    function goThere(): void {
      const active = view.root.activeElement;
      if (!changed || !view.dom.contains(active)) return;
      const block = findChangedBlock(view.state, changed);
      const element = block && findBlockElement(view, block);
      if (block && !element) return; // the text still scrolls there
      const detail = changed;
      changed = null;
      const event = new CustomEvent(BLOCK_HISTORY_EVENT, { detail, cancelable: true });
      const isTaken = element?.dispatchEvent(event) === false;
      if (!isTaken && active !== view.contentDOM && !element?.contains(active)) view.focus();
    }

    return {
      update({ transactions, changes, docChanged, selectionSet }: ViewUpdate) {
        const isStep = transactions.some((each) => each.isUserEvent('undo') || each.isUserEvent('redo'));
        if (docChanged || selectionSet) changed = null;
        if (isStep) {
          changes.iterChangedRanges((_, __, from, to) => {
            changed = { from: changed?.from ?? from, to };
          });
        }
        if (changed) queueMicrotask(goThere);
      },
      /** Somebody writes in the block, or is about to: its edge, where the text's own caret is, may be far from there. */
      keepsPlace({ head }: SelectionRange): boolean {
        const block = findDrawnBlock(view.state, head);
        const element = block && findBlockElement(view, block);
        const active = view.root.activeElement;
        const isAwaited = changed !== null && findChangedBlock(view.state, changed)?.from === block?.from;
        return element ? isAwaited || (active !== view.contentDOM && element.contains(active)) : false;
      },
    };
  },
  {
    provide: (plugin) =>
      Prec.high(
        EditorView.scrollHandler.of((view, range) => view.plugin(plugin)?.keepsPlace(range) ?? false),
      ),
  },
);

/** Null where the change lies beside a block, or brings all of it. */
function findChangedBlock(state: EditorState, { from, to }: SourceRange): SourceRange | null {
  const block = findDrawnBlock(state, from);
  const isInside = block !== null && block.from <= from && to <= block.to;
  const isPart = isInside && to > block.from && from < block.to && to - from < block.to - block.from;
  return isPart ? block : null;
}
