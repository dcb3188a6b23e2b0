/** A new document is small; later the user has gone elsewhere. */
const SHOWN_MS = 1000;

/** Whoever creates a document goes on by writing in it; a folder's row is where the next keys belong. */
export function goOnWithNewEntry(path: string, isDocument: boolean): void {
  const end = performance.now() + SHOWN_MS;
  const name = CSS.escape(path);
  const place = isDocument
    ? `[data-surface-state="committed"][data-surface-key="${name}"] [contenteditable="true"]`
    : `[data-explorer-path="${name}"]`;
  const look = (): void => {
    const target = document.querySelector<HTMLElement>(place);
    const isDialogOpen = document.querySelector('[data-desktop-dialog-root]') !== null;
    if (target && !isDialogOpen) target.focus();
    else if (performance.now() < end) requestAnimationFrame(look);
  };
  look();
}
