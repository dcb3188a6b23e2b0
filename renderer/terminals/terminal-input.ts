/*
 * What a terminal is told, in order and one call at a time. Text that waits is sent together, and of the sizes and
 * colours that wait only the last.
 */

export type TerminalControl =
  | { readonly method: 'input'; readonly data: string }
  | { readonly method: 'resize' | 'appearance'; readonly request: object };

export interface TerminalInput {
  readonly add: (control: TerminalControl) => void;
  /** Whatever waits is dropped. */
  readonly close: () => void;
}

/** In characters. A message has a largest size, and a paste can be any. */
const MAX_TEXT_LENGTH = 16 * 1024;

/** A call that fails is reported, and the next one follows: the terminal may have answered too late. */
export function createTerminalInput(
  send: (control: TerminalControl) => Promise<unknown>,
  onFailure: (error: unknown) => void,
): TerminalInput {
  let waiting: TerminalControl[] = [];
  let isSending = false;

  async function sendAll(): Promise<void> {
    if (isSending) return;
    isSending = true;
    for (let next = waiting.shift(); next; next = waiting.shift()) {
      await send(next).catch(onFailure);
    }
    isSending = false;
  }

  return {
    add(control) {
      if (control.method === 'input') addText(waiting, control.data);
      else {
        if (waiting.at(-1)?.method === control.method) waiting.pop();
        waiting.push(control);
      }
      void sendAll();
    },
    close() {
      waiting = [];
    },
  };
}

function addText(waiting: TerminalControl[], text: string): void {
  const last = waiting.at(-1);
  let rest = text;
  if (last?.method === 'input') {
    waiting.pop();
    rest = last.data + text;
  }
  while (rest !== '') {
    const end =
      rest.length > MAX_TEXT_LENGTH && isSurrogatePair(rest) ? MAX_TEXT_LENGTH - 1 : MAX_TEXT_LENGTH;
    waiting.push({ method: 'input', data: rest.slice(0, end) });
    rest = rest.slice(end);
  }
}

/** The border would divide a character. */
function isSurrogatePair(text: string): boolean {
  return (text.codePointAt(MAX_TEXT_LENGTH - 1) ?? 0) > 0xff_ff;
}
