import type { MarkdownFormatBridge } from '#shared/previews/preview-bridge.ts';
import {
  isMarkdownFormatCommand,
  MARKDOWN_FORMAT_ACTIVE_EVENT,
  MARKDOWN_FORMAT_SHORTCUT_EVENT,
} from '#ui/viewers/markdown/markdown-format-events.ts';

/**
 * While a markdown editor has the focus, the main process catches the format keys of this window and sends them back
 * as commands.
 */
export function bindMarkdownFormatShortcutBridge(bridge: MarkdownFormatBridge): () => void {
  const setActive = (active: boolean) => bridge.setMarkdownFormatShortcutsActive({ active });
  const onActiveChange = (event: Event) => {
    setActive(event instanceof CustomEvent && Object(event.detail).active === true);
  };
  setActive(false); // the page may have been reloaded while an editor had the focus
  addEventListener(MARKDOWN_FORMAT_ACTIVE_EVENT, onActiveChange);
  const unsubscribe = bridge.onMarkdownFormatShortcut(({ type }) => {
    if (!isMarkdownFormatCommand(type)) return;
    dispatchEvent(new CustomEvent(MARKDOWN_FORMAT_SHORTCUT_EVENT, { detail: { type } }));
  });

  return () => {
    removeEventListener(MARKDOWN_FORMAT_ACTIVE_EVENT, onActiveChange);
    unsubscribe();
    setActive(false);
  };
}
