import type { AgentEvent, AgentEventOf } from '../agent-events/agent-event.ts';

/*
 * Agents tell their answers in pieces that end anywhere, and half a key looks like no key. So a word waits until it is
 * whole, which takes one more piece. Pieces that come faster than a screen is drawn are told together: each costs a step
 * of the whole conversation.
 */

type Piece = AgentEventOf<'assistant.delta'> | AgentEventOf<'activity.output'>;

const UNFINISHED = /[\w+/=-]+$/u;
/** No key is longer, and no one waits for more. */
const MAX_HELD = 4_096;
const DRAWING_MS = 16;
const MAX_JOINED = 16_384;

export function createWholeWords(receive: (event: AgentEvent) => void) {
  let held: Piece | null = null;
  let timer: NodeJS.Timeout | undefined;

  function take(): Piece | null {
    clearTimeout(timer);
    timer = undefined;
    const event = held;
    held = null;
    return event;
  }

  function release(): void {
    const event = take();
    if (event) receive(event);
  }

  function tellWholeWords(): void {
    const event = take();
    if (!event) return;
    const text = textOf(event);
    const rest = UNFINISHED.exec(text.slice(-MAX_HELD))?.[0] ?? '';
    const whole = rest.length < MAX_HELD ? text.slice(0, text.length - rest.length) : text;
    if (whole !== text) held = withText(event, rest);
    if (whole !== '') receive(withText(event, whole));
  }

  function hear(event: AgentEvent): void {
    const isPiece = event.type === 'assistant.delta' || event.type === 'activity.output';
    const goesOn = held?.type === event.type && held.itemId === event.itemId && held.turnId === event.turnId;
    if (!isPiece || !goesOn) release();
    if (!isPiece) return receive(event);

    if (held && textOf(held).length + textOf(event).length > MAX_JOINED) tellWholeWords();
    held = withText(event, (held ? textOf(held) : '') + textOf(event));
    timer ??= setTimeout(tellWholeWords, DRAWING_MS);
  }

  /** `release`: no more will come. */
  return { hear, release };
}

function textOf(event: Piece): string {
  return event.type === 'assistant.delta' ? event.payload.text : event.payload.output;
}

function withText(event: Piece, text: string): Piece {
  return event.type === 'assistant.delta'
    ? { ...event, payload: { ...event.payload, text } }
    : { ...event, payload: { ...event.payload, output: text } };
}
