/*
 * Runs the formatting commands of the editor on the text of one cell. Both ways in, the format
 * shortcuts and the keydown listener, go through `run`, which edits a copy of the text and writes
 * the result back through the field.
 */
import { editInlineText } from '../../blocks/inline-text.ts';
import { receiveFormatShortcuts } from '../../editing/format-hotkeys.ts';
import { toggleMarkdownFormat } from '../../editing/inline-formats.ts';
import { markdownFormatKeymap } from '../../editing/keymap.ts';
import type { EditorView } from '@codemirror/view';
import type { BlockField } from '../../blocks/block-field.ts';
import type { CellField } from './cell-field.ts';

/** The keys for bold text, links and the like do in a cell what they do in the text around it. */
export function listenToFormatKeys(
  view: EditorView,
  cell: CellField,
  field: BlockField,
  signal: AbortSignal,
): void {
  function run(command: (typeof markdownFormatKeymap)[number]['run']): void {
    const { value: text, selectionStart: from, selectionEnd: to } = cell;
    const edited = editInlineText(view, { text, from, to }, (target) => command!(target as EditorView));
    if (!edited) return;
    // The order counts: the selection from the edit fits the new text, and `redraw` would put back
    // the one it found.
    field.replace(0, text.length, edited.text);
    cell.redraw();
    cell.setSelectionRange(edited.from, edited.to);
  }

  receiveFormatShortcuts(cell.element, (format) => run(toggleMarkdownFormat(format)), signal);
  cell.addEventListener(
    'keydown',
    (event) => {
      const { key, shiftKey, altKey, ctrlKey, metaKey, isComposing } = event as KeyboardEvent;
      const isMod = /mac/i.test(navigator.platform) ? metaKey : ctrlKey;
      if (!isMod || altKey || isComposing) return;
      // Shift makes the letter a capital, so it is lowered: Shift and `X` become `Mod-Shift-x`.
      const name = `Mod-${shiftKey ? 'Shift-' : ''}${key.toLowerCase()}`;
      const binding = markdownFormatKeymap.find((each) => each.key === name);
      if (!binding) return;
      event.preventDefault();
      // Keeps handlers further out from running the same key again.
      event.stopPropagation();
      run(binding.run);
    },
    { signal },
  );
}
