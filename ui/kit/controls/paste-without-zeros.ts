/**
 * A file that holds a zero character is no text, and could not be opened again. Whatever is pasted anywhere in the page
 * comes without them.
 */
export function pasteWithoutZeros(): void {
  document.addEventListener(
    'paste',
    (event) => {
      const text = event.clipboardData?.getData('text/plain') ?? '';
      if (!text.includes('\0')) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/plain', text.replaceAll('\0', ''));
      const again = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
      // A plain field takes over nothing that the browser itself has not brought.
      if (event.target!.dispatchEvent(again))
        document.execCommand('insertText', false, clipboardData.getData('text/plain'));
    },
    { capture: true },
  );
}
