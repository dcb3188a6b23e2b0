/** Puts a text where the caret of an editor stands, as if it had been typed there. The focus stays where it is. */
export function typeInto(editor: HTMLElement, text: string): void {
  if (text === '') return;
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
}
