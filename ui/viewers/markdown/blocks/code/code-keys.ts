/*
 * Gives a code textarea the keys of an editor. Each handler works out the new text from the value
 * and selection, and writes it through field.replace. A key that is handled loses its browser
 * default; one that isn't keeps it. The language input has one listener of its own, which only
 * moves the focus.
 */
import { Text } from '@codemirror/state';
import { findIndentUnit } from '../../../text/indent-unit.ts';
import { deleteBlock } from '../block-edges.ts';
import type { BlockField } from '../block-field.ts';
import type { MountedBlock } from '../block-widget.ts';

/** What a field for code does with Enter and Tab, and with Backspace when nothing is left in it. */
export function listenToCodeKeys(
  text: HTMLTextAreaElement,
  field: BlockField,
  { view, signal, getPosition }: MountedBlock,
): void {
  text.addEventListener(
    'keydown',
    (event) => {
      const { key, repeat, shiftKey, altKey, ctrlKey, metaKey, isComposing } = event;
      // Enter and Tab that belong to an input method, or come with Alt, Ctrl or Meta, aren't
      // taken.
      if (text.readOnly || isComposing || altKey || ctrlKey || metaKey) return;
      if (key === 'Enter' && !shiftKey) startLine(text, field);
      else if (key === 'Backspace' && text.value === '') {
        if (!repeat) deleteBlock(view, getPosition()); // else it is held to empty the field
      } else if (key !== 'Tab' || !indent(text, field, shiftKey)) return;
      event.preventDefault();
    },
    { signal },
  );
}

/** From the language into the code. */
export function listenToLanguageKeys(
  language: HTMLInputElement,
  text: HTMLTextAreaElement,
  signal: AbortSignal,
): void {
  language.addEventListener(
    'keydown',
    (event) => {
      if (event.isComposing || (event.key !== 'Enter' && event.key !== 'ArrowDown')) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      text.focus();
      text.setSelectionRange(0, 0);
    },
    { signal },
  );
}

/** As far in as the line above. */
function startLine({ value, selectionStart, selectionEnd }: HTMLTextAreaElement, field: BlockField): void {
  // Only up to the caret: with four spaces before a word and the caret behind the second, the new
  // line gets two.
  const line = value.slice(value.lastIndexOf('\n', selectionStart - 1) + 1, selectionStart);
  field.replace(selectionStart, selectionEnd, `\n${/^[ \t]*/.exec(line)![0]}`);
}

/** False when the code can't go further back. */
function indent(text: HTMLTextAreaElement, field: BlockField, isBack: boolean): boolean {
  const { value, selectionStart, selectionEnd } = text;
  const unit = findIndentUnit(Text.of(value.split('\n')));
  const selected = value.slice(selectionStart, selectionEnd);
  if (!isBack && !selected.includes('\n')) {
    field.replace(selectionStart, selectionEnd, unit);
    return true;
  }
  // Whole lines move, so the range grows back to the start of the first one.
  const from = value.lastIndexOf('\n', selectionStart - 1) + 1;
  const lines = value.slice(from, selectionEnd);
  // Back takes one tab or some spaces from each line, up to the unit's length but at least two.
  // Forward skips empty lines, so they get no trailing blanks.
  const moved = isBack
    ? lines.replace(new RegExp(`^(?:\\t| {1,${Math.max(2, unit.length)}})`, 'gm'), '')
    : lines.replace(/^(?=.)/gm, unit);
  // Going back with nothing to remove leaves Shift+Tab to the browser, so the keyboard can get out
  // of the field.
  if (moved === lines) return !isBack;
  field.replace(from, selectionEnd, moved);
  const end = from + moved.length;
  // How far the first line moved, seen from its line break: "  a\n  b" becomes "a\nb", the break
  // goes from 3 to 1, and the selection starts 2 earlier, though never before the line.
  const firstMove = moved.indexOf('\n') - lines.indexOf('\n');
  text.setSelectionRange(selected === '' ? end : Math.max(from, selectionStart + firstMove), end);
  return true;
}
