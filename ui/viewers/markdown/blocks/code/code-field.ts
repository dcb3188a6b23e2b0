/*
 * Ties a textarea to the code between two fences of the document. An edit goes through writeFence,
 * which finds the fence in the current syntax tree, asks the callback for changes and dispatches
 * them as one transaction. The other way, a history event carries a document range, which becomes
 * a caret offset in the textarea. Both ways begin at findFence, so no fence is kept between calls.
 */
import { syntaxTree } from '@codemirror/language';
import type { ChangeSpec } from '@codemirror/state';
import type { SourceRange } from '../../contract/elements.ts';
import { embeddedEdit } from '../../contract/embedded-edit.ts';
import { closestNode, isFencedCode } from '../../syntax/closest-node.ts';
import { connectBlockField, type BlockField } from '../block-field.ts';
import type { MountedBlock } from '../block-widget.ts';
import { BLOCK_HISTORY_EVENT } from '../history-place.ts';
import { changeCode, findCodeOffset, readCodeFence, type CodeFence } from './code-fence.ts';
import { listenToCodeKeys } from './code-keys.ts';

/** A field for what stands between the fences of a block. */
export function connectCodeField(text: HTMLTextAreaElement, block: MountedBlock): BlockField {
  // One line of code stays one row, which revealCaret counts on.
  text.wrap = 'off';
  text.spellcheck = false;
  text.dataset['mdBlockField'] = '';
  text.dataset['mvScrollbar'] = 'horizontal';
  const field = connectBlockField(text, block, (next, userEvent) =>
    writeFence(block, userEvent, (fence) => changeCode(fence, next, block.view.state.doc)),
  );
  listenToCodeKeys(text, field, block);
  const followHistory = (event: Event) => {
    const fence = findFence(block);
    const place = fence && findCodeOffset(fence, (event as CustomEvent<SourceRange>).detail);
    // Null when the fence is gone or the change begins outside the code; the event then stays
    // unprevented and the caret isn't taken here.
    if (place === null) return;
    event.preventDefault();
    text.focus({ preventScroll: true });
    text.setSelectionRange(place, place);
    revealCaret(text, block.view.scrollDOM);
  };
  block.element.addEventListener(BLOCK_HISTORY_EVENT, followHistory, { signal: block.signal });
  return field;
}

/** The browser follows the caret only when a key moves it. */
function revealCaret(text: HTMLTextAreaElement, scroller: HTMLElement): void {
  const height = parseFloat(getComputedStyle(text).lineHeight);
  const line = text.value.slice(0, text.selectionStart).split('\n').length - 1;
  const top = text.getBoundingClientRect().top + line * height;
  const seen = scroller.getBoundingClientRect();
  // At most one term differs from zero while the line fits: with the scroller seen from 100 to 500
  // and a 20 high line at 510, it scrolls by 30.
  scroller.scrollTop += Math.min(0, top - seen.top) + Math.max(0, top + height - seen.bottom);
}

/** The fence is read anew at every change: others may have moved or rewritten it. */
export function writeFence(
  block: MountedBlock,
  userEvent: string,
  change: (fence: CodeFence) => readonly ChangeSpec[],
): boolean {
  const { view } = block;
  const fence = view.state.readOnly ? null : findFence(block);
  if (!fence) return false;
  view.dispatch({ changes: change(fence), annotations: embeddedEdit.of(true), userEvent });
  return true;
}

function findFence({ view, getPosition }: MountedBlock): CodeFence | null {
  const position = getPosition();
  if (position === null) return null;
  const line = view.state.doc.lineAt(position);
  // Behind quote marks and indentation, since the fence node begins there: for "> ```ts" that is 2
  // into the line.
  const start = line.from + /^[\s>]*/.exec(line.text)![0].length;
  const node = closestNode(syntaxTree(view.state).resolveInner(start, 1), isFencedCode);
  return node && readCodeFence(node, view.state.doc);
}
