/*
 * Builds a message box from the values in `marrovekBox` and reports the user's decision through
 * `choose`, as the index of a button written as text. The style sheet and the elements are made
 * once, when the script runs; after that only clicks and keys matter. A click reports its own
 * button, and Escape reports `cancel`. The texts are set as plain text, so markup in a message is
 * shown and not interpreted.
 */
import type { MessageBox } from '../port.ts';
import { guardContextMenu } from './parts/browser-guard.ts';

declare const marrovekBox: MessageBox & { readonly dark: boolean };
declare function choose(button: string): void;

// Draws a message box into a blank window.
const { kind, buttons, default: first, cancel, title, message, detail, dark } = marrovekBox;

/**
 * `color-scheme` decides which half of every `light-dark()` pair applies, so `dark` is needed only
 * there. Heading and explanation may each take a third of the available screen height, 300px of
 * 900px, and scroll beyond that.
 */
const STYLE = `
  :root { color-scheme: ${dark ? 'dark' : 'light'}; }
  body { margin: 0; color: light-dark(#212121, #ebebeb); background: light-dark(#ffffff, #2a2a2a); }
  main {
    box-sizing: border-box; width: 440px; padding: 20px;
    display: grid; grid-template-columns: 28px 1fr; gap: 6px 14px;
    font: 450 14px/20px 'Geist Sans', system-ui, sans-serif;
    cursor: default; user-select: none;
  }
  .sign {
    grid-row: span 2; width: 28px; height: 28px; border-radius: 50%;
    font: 650 17px/28px system-ui, sans-serif; text-align: center; color: light-dark(#ffffff, #131313);
  }
  .info, .question { background: light-dark(#2563eb, #60a5fa); }
  .warning { background: light-dark(#a86200, #e6b566); }
  .error { background: light-dark(#ab201a, #f28f87); }
  h1 { margin: 3px 0 0; font-size: 16px; line-height: 22px; font-weight: 650; }
  p { margin: 0; font-size: 13px; line-height: 18px; color: light-dark(#515151, #ababab); }
  /* Of the screen: the window takes its own height from this. */
  h1, p { max-height: ${screen.availHeight / 3}px; overflow: auto; overflow-wrap: anywhere; white-space: pre-wrap; user-select: text; }
  nav { grid-column: 1 / 3; margin-top: 14px; display: flex; flex-wrap: wrap; justify-content: end; gap: 8px; }
  button {
    min-height: 32px; padding: 6px 14px; border: 0; border-radius: 6px;
    font: inherit; font-size: 13px; font-weight: 650; color: inherit; background: light-dark(#f0f0f0, #3a3a3a);
  }
  button:hover { background: light-dark(#e2e2e2, #484848); }
  .main, .main:hover { color: light-dark(#ffffff, #131313); background: light-dark(#2563eb, #60a5fa); }
  button:focus-visible { outline: 2px solid light-dark(#2563ebc7, #60a5faa8); outline-offset: 2px; }
`;
const SIGNS = { info: 'i', question: '?', warning: '!', error: '×' };

const sheet = new CSSStyleSheet();
sheet.replaceSync(STYLE);
document.adoptedStyleSheets = [sheet];
document.title = title || message;

const main = document.body.appendChild(document.createElement('main'));
const row = document.createElement('nav');
// The first one is what people mostly want; it stands where the reading ends.
for (const [index, text] of [...buttons.entries()].toReversed()) {
  // The buttons are added backwards but keep their index in `buttons`: Save, Discard, Cancel
  // appear as Cancel, Discard, Save, and a click on Save still reports '0'.
  const button = add(row, 'button', text);
  button.classList.toggle('main', index === first);
  button.addEventListener('click', () => choose(String(index)));
}
add(main, 'div', SIGNS[kind]).className = `sign ${kind}`;
const heading = add(main, 'h1', message);
const explanation = add(main, 'p', detail ?? '');
// Added only now, so that the buttons follow the texts in the layout and in the reading order.
main.append(row);
main.role = 'alertdialog';
main.ariaLabelledByElements = [heading];
main.ariaDescribedByElements = [explanation];
// With the focus here, Enter or the space bar presses the main button at once. Nothing is focused
// when `default` matches no button.
row.querySelector<HTMLElement>('.main')?.focus();

// Escape reports the cancel button and then has its default prevented like other keys; Ctrl+C
// passes, so that selected text can be copied.
addEventListener('keydown', (event) => {
  if (event.key === 'Escape') choose(String(cancel));
  // Tab, Enter and the space bar are the box's own; nothing else is for the browser.
  if (!['Tab', 'Enter', ' '].includes(event.key) && !(event.ctrlKey && event.key === 'c'))
    event.preventDefault();
});
guardContextMenu();

function add(parent: Element, tag: 'button' | 'div' | 'h1' | 'p', text: string): HTMLElement {
  const element = document.createElement(tag);
  element.textContent = text;
  element.dir = 'auto';
  parent.append(element);
  return element;
}
