/**
 * Puts a text where the caret of an editor stands, as if it had been typed there. The focus stays where it is, and what is no
 * editor takes nothing.
 */
export function typeInto(editor: HTMLElement, text: string): void {
  if (text === '' || !editor.matches('[contenteditable="true"]')) return;
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
}
