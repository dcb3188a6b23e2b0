import { CONTROLLED_DOCX_EXTERNAL_HREF_ATTRIBUTE, WORD_PREVIEW_CLASS_NAME } from './sanitize-word.ts';
import { TAB_CLASS } from './word-tabs.ts';

/** Between the pages and the edges of the pane, in pixels. */
export const SIDE_ALLOWANCE = 32;
export const WRAPPER_CLASS = `${WORD_PREVIEW_CLASS_NAME}-wrapper`;
/** On what has not been laid out yet. */
const WAITING_ATTRIBUTE = 'data-waiting';
/** Paragraphs and tables. Fewer would cost more: each time, the places of those before are looked through again. */
const BLOCKS_AT_ONCE = 200;

/** Sheets of paper, whatever the theme. Letters and sizes of the window end at the host. */
const WORD_PREVIEW_SHADOW_CSS = `
  :host { all: initial; display: block; color-scheme: light; }
  .office-docx-body { display: flex; font-size: 10pt; }
  .office-docx-body > .${WRAPPER_CLASS} {
    display: block; width: max-content; margin: 0 auto; padding: 20px ${SIDE_ALLOWANCE / 2}px 0; background: none;
  }
  .office-docx-body > .${WRAPPER_CLASS} > section.${WORD_PREVIEW_CLASS_NAME} {
    margin: 0 auto 20px; border: 1px solid rgb(0 0 0 / 14%); background: white; color: #1b1b1b;
    box-shadow: 0 1px 6px rgb(0 0 0 / 16%);
  }
  .${WORD_PREVIEW_CLASS_NAME} a[${CONTROLLED_DOCX_EXTERNAL_HREF_ATTRIBUTE}] {
    text-decoration: underline; cursor: var(--mv-clickable-cursor, default);
  }
  .office-docx-body [${WAITING_ATTRIBUTE}] { display: none !important; }
  .office-docx-body span.${TAB_CLASS} { font-size: 0; tab-size: 0; }
  a[href^="#"] { cursor: var(--mv-clickable-cursor, default); }
  :focus-visible { outline: 2px solid #2563eb; outline-offset: 1px; }
`;

/** Puts what has been drawn where it can be laid out. */
export function attachWordPages(root: ShadowRoot, content: DocumentFragment): void {
  const base = document.createElement('style');
  base.textContent = WORD_PREVIEW_SHADOW_CSS;
  const body = document.createElement('div');
  body.className = 'office-docx-body';
  body.append(content);
  root.replaceChildren(base, ...body.querySelectorAll(':scope > style'), body);
}

/** Lays out the pages a little at a time, so that the window answers meanwhile: a book takes seconds. */
export async function layOutWordPages(root: ShadowRoot, signal: AbortSignal): Promise<void> {
  const blocks = [...root.querySelectorAll(`.${WORD_PREVIEW_CLASS_NAME} > article > *`)];
  for (const block of blocks) block.setAttribute(WAITING_ATTRIBUTE, '');
  for (let start = 0; start < blocks.length; start += BLOCKS_AT_ONCE) {
    if (start > 0) {
      blocks[start - 1]!.getBoundingClientRect(); // lays out those before
      // oxlint-disable-next-line no-await-in-loop -- that is the point
      await scheduler.yield();
      signal.throwIfAborted();
    }
    for (const block of blocks.slice(start, start + BLOCKS_AT_ONCE)) block.removeAttribute(WAITING_ATTRIBUTE);
  }
}

/** Asks something of the pages where nobody sees them; afterwards they are in `content` as before. */
export async function measureWordPages<Answer>(
  content: DocumentFragment,
  ask: (pages: Iterable<Element>) => Answer,
  signal: AbortSignal,
): Promise<Answer> {
  const host = document.createElement('div');
  const root = host.attachShadow({ mode: 'open' });
  const hidden = document.createElement('div');
  hidden.inert = true;
  hidden.style.cssText = 'position: fixed; visibility: hidden; width: 0; height: 0; overflow: hidden';
  hidden.append(host);
  attachWordPages(root, content);
  document.body.append(hidden);
  try {
    await layOutWordPages(root, signal);
    return ask(root.querySelectorAll(`.${WORD_PREVIEW_CLASS_NAME}`));
  } finally {
    hidden.remove();
    const [, ...styles] = [...root.children].slice(0, -1);
    content.append(...styles, ...root.lastElementChild!.childNodes);
  }
}
