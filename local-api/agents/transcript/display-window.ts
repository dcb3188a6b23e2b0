import { isUnanswered, type AgentDisplay, type AgentPart } from '#shared/agents/contract/display.ts';
import { countTextBytes } from '../agent-events/bound-value.ts';

const MAX_PARTS = 2_000;
const MAX_BYTES = 6 * 1024 * 1024;
/** What is left when there was more: every cut moves the whole list, so the next one is not to come at once. */
const KEPT = 0.9;

/**
 * Keeps a display small enough to be sent. The oldest parts go; prompts that wait for an answer stay. It is to see each
 * display of a conversation, and measures what the last change has brought.
 */
export function createDisplayWindow(): (display: AgentDisplay) => AgentDisplay {
  let measured: readonly AgentPart[] = [];
  let bytes = 0;

  function measure(parts: readonly AgentPart[]): void {
    const changed = parts.findIndex((part, index) => part !== measured[index]);
    const first = changed < 0 ? parts.length : changed;
    for (const part of measured.slice(first)) bytes -= sizeOf(part);
    for (const part of parts.slice(first)) bytes += sizeOf(part);
    measured = parts;
  }

  return (display) => {
    const { parts, runningTurnId } = display;
    measure(parts);
    if (bytes <= MAX_BYTES && parts.length <= MAX_PARTS) return display;

    const isKept = (part: AgentPart) =>
      part.kind === 'user' &&
      (isUnanswered(part) || (runningTurnId !== null && part.turnId === runningTurnId));
    let count = parts.length;
    let left = bytes;
    const kept = parts.filter((part) => {
      if ((left <= MAX_BYTES * KEPT && count <= MAX_PARTS * KEPT) || isKept(part)) return true;
      left -= sizeOf(part);
      count -= 1;
      return false;
    });
    measure(kept);
    return { ...display, isCut: true, parts: kept };
  };
}

const sizes = new WeakMap<AgentPart, number>();

/** Parts never change, so each is measured once: a streamed word costs its own part, not the whole conversation. */
function sizeOf(part: AgentPart): number {
  const size = sizes.get(part) ?? countTextBytes(part);
  sizes.set(part, size);
  return size;
}
