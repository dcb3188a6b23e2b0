import type { AgentEvent } from '#shared/agents/contract/agent-event.ts';
import type { AgentActivity, AgentProjection } from '#shared/agents/contract/display.ts';

/*
 * Agents repeat their warnings, and end them with an error of the same words. All of one turn are one entry; those of two
 * turns stay two.
 */

/** How many activities are looked at, and how far a notice without a turn may lie from what it belongs to. */
const SCAN_WINDOW = 64;
const SEQUENCE_WINDOW = 16;
const MAX_FINGERPRINT = 2_048;

export interface NoticeIdentity {
  readonly id: string;
  readonly turnId: string | null;
}

export function providerActivityIdentity(
  display: AgentProjection,
  event: AgentEvent,
  label: string,
): NoticeIdentity {
  const turnId = correlatedTurnId(display, event);
  const fingerprint = fingerprintOf(label);
  const isSame = (activity: AgentActivity) => {
    if (activity.kind !== 'warning' && activity.kind !== 'error') return false;
    if (fingerprintOf(activity.label || activity.kind) !== fingerprint) return false;
    return turnId && activity.turnId
      ? turnId === activity.turnId
      : event.sequence - activity.sequence <= SEQUENCE_WINDOW;
  };
  const known = display.activities.slice(-SCAN_WINDOW).findLast(isSame);
  if (known) return { id: known.id, turnId: turnId ?? known.turnId };
  const scope = turnId ?? event.itemId ?? 'session';
  return { id: `provider-notice:${scope}:${hash(fingerprint)}`, turnId };
}

/** A word on the agent's own life, which is told elsewhere. */
export function isNonDiagnosticProviderStatusMessage(message: string): boolean {
  return /\bthread entered a system error state\.?$/i.test(message.trim());
}

function correlatedTurnId({ runningTurnId, turns }: AgentProjection, event: AgentEvent): string | null {
  const last = turns.at(-1);
  const hasJustEnded =
    typeof last?.completedAtSequence === 'number' &&
    event.sequence - last.completedAtSequence <= SEQUENCE_WINDOW;
  return event.turnId ?? runningTurnId ?? (hasJustEnded ? last.id : null);
}

function fingerprintOf(label: string): string {
  return label.trim().toLowerCase().replaceAll(/\s+/g, ' ').slice(0, MAX_FINGERPRINT);
}

/** 32-bit FNV-1a, over UTF-16 units. */
function hash(text: string): string {
  let value = 2_166_136_261;
  for (let index = 0; index < text.length; index += 1) {
    value = Math.imul(value ^ text.charCodeAt(index), 16_777_619);
  }
  return (value >>> 0).toString(36);
}
