import type { AgentDisplay, AgentPart } from '#shared/agents/contract/display.ts';
import { countTextBytes } from '../agent-events/bound-value.ts';

/* Keeps a display small enough to be sent. The oldest parts go; prompts that wait for an answer stay. */

const MAX_PARTS = 2_000;
const MAX_BYTES = 6 * 1024 * 1024;
const UNANSWERED: readonly unknown[] = ['queued', 'dispatching', 'outcome-unknown'];

export function boundAgentDisplay(display: AgentDisplay): AgentDisplay {
  const { parts, runningTurnId } = display;
  let bytes = parts.reduce((sum, part) => sum + sizeOf(part), 0);
  let count = parts.length;
  if (bytes <= MAX_BYTES && count <= MAX_PARTS) return display;

  const isKept = (part: AgentPart) =>
    part.kind === 'user' &&
    (UNANSWERED.includes(part.deliveryStatus) || (runningTurnId !== null && part.turnId === runningTurnId));
  const kept = parts.filter((part) => {
    if ((bytes <= MAX_BYTES && count <= MAX_PARTS) || isKept(part)) return true;
    bytes -= sizeOf(part);
    count -= 1;
    return false;
  });
  return { ...display, isPartial: true, parts: kept };
}

const sizes = new WeakMap<AgentPart, number>();

/** Parts never change, so each is measured once: a streamed word costs its own part, not the whole conversation. */
function sizeOf(part: AgentPart): number {
  const size = sizes.get(part) ?? countTextBytes(part);
  sizes.set(part, size);
  return size;
}
