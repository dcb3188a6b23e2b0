import { goToEntrance } from './find-entrance.ts';

/**
 * Puts a text where the caret of an editor stands, or into the cells of a table, as if it had been typed there. Who has the
 * focus elsewhere keeps it, and what is no editor takes nothing.
 */
export function typeInto(editor: HTMLElement, text: string): void {
  if (text === '') return;
  const table = editor.closest('table');
  if (table) {
    typeIntoCells([...table.querySelectorAll('textarea')], text);
  } else if (editor.matches('[contenteditable="true"]')) {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', text);
    editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  }
}

/** From the first one on, which is where a table is entered. The Tab key has led to the next, and Enter does nothing. */
function typeIntoCells(cells: readonly HTMLTextAreaElement[], text: string): void {
  const isFocused = cells[0] === document.activeElement;
  for (const [index, typed] of text.replaceAll('\n', '').split('\t').entries()) {
    const cell = cells[index];
    if (!cell || cell.readOnly) return;
    if (isFocused) goToEntrance(cell);
    if (typed === '') continue;
    cell.setRangeText(typed, 0, cell.value.length, 'end');
    cell.dispatchEvent(new InputEvent('input', { bubbles: true }));
  }
}
