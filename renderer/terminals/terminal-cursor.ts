import type { Terminal } from '@xterm/xterm';
import { createBlinking } from '#ui/kit/blinking.ts';

/** Where the page draws the terminal, the emulator's cursor is an animation; the style sheet holds it, and this moves it. */
export function joinCursor(terminal: Terminal, container: HTMLElement): void {
  const blinking = createBlinking(
    (isShown) => void container.toggleAttribute('data-cursor-hidden', !isShown),
  );
  terminal.textarea!.addEventListener('focus', blinking.restart);
  terminal.textarea!.addEventListener('blur', blinking.stop);
  terminal.onData(blinking.restart);
}
