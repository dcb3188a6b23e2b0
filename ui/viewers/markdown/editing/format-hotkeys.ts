import { ViewPlugin } from '@codemirror/view';
import {
  isMarkdownFormatCommand,
  MARKDOWN_FORMAT_ACTIVE_EVENT,
  MARKDOWN_FORMAT_SHORTCUT_EVENT,
  type MarkdownFormatCommand,
} from '../markdown-format-events.ts';
import { applyMarkdownFormatCommand } from './inline-formats.ts';

/** Holds the text with the caret, if that can have formats. */
let active: HTMLElement | null = null;

function setActive(element: HTMLElement | null): void {
  if (active === element) return;
  active = element;
  dispatchEvent(new CustomEvent(MARKDOWN_FORMAT_ACTIVE_EVENT, { detail: { active: element !== null } }));
}

/**
 * The system may take a format key before the page sees it. So the window is told while such a text has the focus, and
 * sends back what was pressed.
 */
export function receiveFormatShortcuts(
  element: HTMLElement,
  apply: (format: MarkdownFormatCommand) => void,
  signal: AbortSignal,
): void {
  const follow = () => {
    if (document.activeElement === element && document.hasFocus()) setActive(element);
    else if (active === element) setActive(null);
  };
  const applyShortcut = (event: Event) => {
    const type: unknown = event instanceof CustomEvent ? Object(event.detail).type : null;
    if (active === element && isMarkdownFormatCommand(type)) apply(type);
  };
  element.addEventListener('focus', follow, { signal });
  element.addEventListener('blur', follow, { signal });
  addEventListener(MARKDOWN_FORMAT_SHORTCUT_EVENT, applyShortcut, { signal });
  signal.addEventListener('abort', () => {
    if (active === element) setActive(null);
  });
  follow();
}

export const markdownFormatHotkeys = ViewPlugin.define((view) => {
  const listening = new AbortController();
  receiveFormatShortcuts(
    view.contentDOM,
    (format) => applyMarkdownFormatCommand(view, format),
    listening.signal,
  );
  return { destroy: () => listening.abort() };
});
