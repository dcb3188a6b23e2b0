import { createEditorPaneLayout, getEditorPanes } from './editor-pane-layout.ts';
import type { EditorWorkbenchState } from './editor-workbench-state.ts';

const KEY_PREFIX = 'marrovek.reopened-editors:';
/** By then the pictures of a document are drawn, too. */
const REOPENED_MS = 5_000;

/**
 * A document can stop the window, which is then loaded anew and would show the same again, without an end. So what an
 * earlier page did not get over stays open, but out of sight. `storageKey` is that of the state.
 */
export function hideWhatStopsWindow(stored: EditorWorkbenchState, storageKey: string): EditorWorkbenchState {
  const key = KEY_PREFIX + storageKey;
  const forget = (): void => sessionStorage.removeItem(key);
  if (getEditorPanes(stored.layout).every(({ editorId }) => editorId === null)) {
    forget();
    return stored;
  }
  const page = String(performance.timeOrigin);
  const firstPage = sessionStorage.getItem(key) ?? page;
  sessionStorage.setItem(key, firstPage);
  setTimeout(forget, REOPENED_MS);
  addEventListener('pagehide', forget, { once: true }); // its user loads it anew
  return firstPage === page ? stored : { ...stored, layout: createEditorPaneLayout() };
}
