import type { Terminal } from '@xterm/xterm';

/**
 * The emulator looks into its field for what an input method has written, at the next key or a moment later, when that may
 * not be there yet, or no longer. Here it is sent as it comes, and the emulator finds the field empty.
 */
export function sendComposedText(terminal: Terminal): void {
  const { element, textarea: field } = terminal;
  const value = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value');
  Object.defineProperty(field, 'value', { ...value, get: () => '' });
  let composed = '';

  function send(text: string): void {
    composed = '';
    if (text === '') return;
    field!.value = ''; // else an input method may offer to change what has been sent
    terminal.input(text);
  }

  const listen = <Name extends keyof HTMLElementEventMap>(
    name: Name,
    listener: (event: HTMLElementEventMap[Name]) => void,
  ) => element!.addEventListener(name, listener, true); // before the emulator's own

  listen('keypress', (event) => event.preventDefault()); // the emulator sends that key, so it must not come as text too
  listen('compositionupdate', ({ data }) => void (composed = data));
  listen('compositionend', ({ data }) => send(data || composed)); // a terminal that is hidden has lost it already
  listen('input', (event) => {
    if (event.inputType !== 'insertText') return;
    event.stopPropagation();
    send(event.data ?? '');
  });
  // The emulator empties the field, also when another window gets the keys.
  listen('blur', () => {
    if (composed !== '') field!.dispatchEvent(new CompositionEvent('compositionend'));
  });
}
