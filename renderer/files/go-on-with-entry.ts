import { findEntrance, goToEntrance } from '#ui/editor-area/document-view/find-entrance.ts';
import { typeInto } from '#ui/editor-area/document-view/type-into.ts';

/** How long to wait for the entry to appear. After that the user may be doing something else. */
const SHOWN_MS = 1000;

/**
 * Moves the focus to an entry that was just opened or created: into a document, or to the row of a folder.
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
  const find = (place: string) => document.querySelector<HTMLElement>(place);
  const look = (): void => {
    const shown = find(`${surface}[data-surface-ready="true"]`);
    // Until the document can be seen, a field behind it takes the keys.
    const waiting = shown ? null : (find(`${surface} ~ textarea`) as HTMLTextAreaElement | null);
    const entrance = shown ? findEntrance(shown) : waiting;
    const target = isDocument ? entrance : find(`[data-explorer-path="${name}"]`);
    if (!target || find('[data-desktop-dialog-root]')) return;
    stop();
    goToEntrance(target);
    const text = typedAhead?.value ?? '';
    if (waiting) waiting.value = text + waiting.value;
    else typeInto(target, text);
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
