/** How long to wait for the entry to appear. After that the user may be doing something else. */
const SHOWN_MS = 1000;

/** Moves the focus to an entry that was just opened or created: into the text of a document, or to the row of a folder. */
export function goOnWithEntry(path: string, isDocument: boolean): void {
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
