import { typeInto } from '#ui/editor-area/document-view/type-into.ts';

/** How long to wait for the entry to appear. After that the user may be doing something else. */
const SHOWN_MS = 1000;

/**
 * Moves the focus to an entry that was just opened or created: into the text of a document, or to the row of a folder.
 * What is typed while the document is still being read arrives in it, however long that takes.
 *
 * @param typedAhead Holds what was typed for the document already.
 */
export function goOnWithEntry(
  path: string,
  isDocument: boolean,
  typedAhead: HTMLTextAreaElement | null = null,
): void {
  const name = CSS.escape(path);
  const surface = `[data-surface-key="${name}"]`;
  const place = isDocument
    ? // Until it can be seen, a field behind it takes the keys.
      `${surface}[data-surface-ready="true"] [contenteditable="true"], ${surface}[data-surface-ready="false"] ~ textarea`
    : `[data-explorer-path="${name}"]`;
  const look = (): void => {
    const target = document.querySelector<HTMLElement>(place);
    if (!target || document.querySelector('[data-desktop-dialog-root]')) return;
    stop();
    target.focus();
    const text = typedAhead?.value ?? '';
    if (target instanceof HTMLTextAreaElement) target.value = text + target.value;
    else if (isDocument) typeInto(target, text);
  };
  const page = new MutationObserver(look); // by the next frame, a letter could have gone elsewhere
  const timer = setTimeout(() => page.disconnect(), SHOWN_MS);
  const stop = (): void => {
    page.disconnect();
    clearTimeout(timer);
  };
  page.observe(document.body, { childList: true, subtree: true, attributeFilter: ['data-surface-ready'] });
  look();
}
