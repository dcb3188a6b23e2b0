import { ViewPlugin, type EditorView } from '@codemirror/view';
import {
  isMarkdownFormatCommand,
  MARKDOWN_FORMAT_ACTIVE_EVENT,
  MARKDOWN_FORMAT_SHORTCUT_EVENT,
} from '../markdown-format-events.ts';
import { applyMarkdownFormatCommand } from './inline-formats.ts';

/** The editor in whose text the caret is; a field of a table or of code is no place for its formats. */
let active: EditorView | null = null;

function setActive(view: EditorView | null): void {
  if (active === view) return;
  active = view;
  dispatchEvent(new CustomEvent(MARKDOWN_FORMAT_ACTIVE_EVENT, { detail: { active: view !== null } }));
}

/**
 * The system may take a format key before the page sees it. So the window is told while an editor has the focus, and
 * sends back what was pressed.
 */
export const markdownFormatHotkeys = ViewPlugin.define((view) => {
  const listening = new AbortController();
  const { signal } = listening;
  const follow = () => {
    if (view.hasFocus) setActive(view);
    else if (active === view) setActive(null);
  };
  const applyShortcut = (event: Event) => {
    const type: unknown = event instanceof CustomEvent ? Object(event.detail).type : null;
    if (active === view && isMarkdownFormatCommand(type)) applyMarkdownFormatCommand(view, type);
  };
  view.contentDOM.addEventListener('focus', follow, { signal });
  view.contentDOM.addEventListener('blur', follow, { signal });
  addEventListener(MARKDOWN_FORMAT_SHORTCUT_EVENT, applyShortcut, { signal });
  follow();
  return {
    destroy() {
      listening.abort();
      if (active === view) setActive(null);
    },
  };
});
