import { fieldsOf } from '#shared/fields.ts';
import type { AgentReportedEvent } from '../domain/session-actor.ts';

/*
 * Agents tell their answers in pieces that end anywhere, and half a key looks like no key. So a word waits until it is
 * whole, which takes one more piece.
 */

const PIECES: readonly unknown[] = ['assistant.delta', 'command.output.delta'];
const UNFINISHED = /[\w+/=-]+$/u;
/** No key is longer, and no one waits for more. */
const MAX_HELD = 4_096;

export function createWholeWords(receive: (event: AgentReportedEvent) => void) {
  let held: AgentReportedEvent | null = null;

  function release(): void {
    const event = held;
    held = null;
    if (event) receive(event);
  }

  function hear(event: AgentReportedEvent): void {
    const { delta, updateMode } = fieldsOf(event.payload);
    const isPiece = PIECES.includes(event.type) && typeof delta === 'string' && updateMode !== 'replace';
    const goesOn = held?.type === event.type && held.itemId === event.itemId && held.turnId === event.turnId;
    if (!isPiece || !goesOn) release();
    if (!isPiece) return receive(event);

    const text = `${held ? String(fieldsOf(held.payload)['delta']) : ''}${delta}`;
    const rest = UNFINISHED.exec(text.slice(-MAX_HELD))?.[0] ?? '';
    const whole = rest.length < MAX_HELD ? text.slice(0, text.length - rest.length) : text;
    const part = (piece: string) => ({ ...event, payload: { ...event.payload, delta: piece } });
    held = whole === text ? null : part(rest);
    if (whole !== '') receive(part(whole));
  }

  /** `release`: no more will come. */
  return { hear, release };
}
