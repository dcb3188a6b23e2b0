import { createHash, randomUUID } from 'node:crypto';
import type { AgentCommandRequest } from '#shared/agents/contract/requests.ts';
import type { AgentCommandReceipt } from '#shared/agents/contract/responses.ts';
import type {
  AgentCommandKind,
  AgentCommandRecord,
  AgentSessionControl,
} from '#shared/agents/contract/session-control.ts';
import { isFields } from '#shared/fields.ts';
import { projectSessionError } from '#shared/projects/project-session-contract.ts';

/*
 * Every command is done once. One that comes again, because its answer was lost or somebody clicked twice, is known by its
 * id and answered with what became of the first.
 */

const COMMAND_ID = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,255}$/;

export function commandIdentity(value: unknown): string {
  return typeof value === 'string' && COMMAND_ID.test(value) ? value : `command-${randomUUID()}`;
}

export function operationIdentity(): string {
  return `operation-${randomUUID()}`;
}

/** The same for the same intent, in whatever order its fields stand. */
export function commandFingerprint(kind: AgentCommandKind, intent: unknown): string {
  return createHash('sha256')
    .update(JSON.stringify(sortFields([kind, intent])))
    .digest('hex');
}

function sortFields(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sortFields);
  if (!isFields(value)) return value;
  const keys = Object.keys(value).toSorted();
  return Object.fromEntries(keys.map((key) => [key, sortFields(value[key])]));
}

/** The user acted on what a page showed: a command for an older state is refused. */
export function requireCommandPreconditions(
  request: AgentCommandRequest,
  control: AgentSessionControl,
): void {
  const { expectedSessionEpoch, expectedAdapterGeneration, expectedRunGeneration } = request;
  const checks: readonly (readonly [unknown, unknown, string])[] = [
    [expectedSessionEpoch, control.sessionEpoch, 'an older session generation'],
    [expectedAdapterGeneration, control.adapterGeneration, 'a replaced runtime connection'],
    [expectedRunGeneration, control.runGeneration, 'an older turn generation'],
  ];
  const stale = checks.find(([expected, actual]) => expected !== undefined && expected !== actual);
  if (stale) throw projectSessionError('SESSION_STALE', `The Agent command belongs to ${stale[2]}.`, true);
}

/** The receipt of a command that was sent before; null for a new one. */
export function repeatedCommand(
  control: AgentSessionControl,
  commandId: string | undefined,
  kind: AgentCommandKind,
  fingerprint: string,
): AgentCommandReceipt | null {
  const record = control.commands.find((command) => command.commandId === commandId);
  if (!record) return null;
  if (record.kind !== kind) throw new Error('Agent command id was already used for a different operation.');
  if (record.intentFingerprint !== fingerprint) {
    throw new Error('Agent command id was already used with different input.');
  }
  if (record.status === 'rejected' || record.status === 'cancelled' || record.status === 'outcome-unknown') {
    throw new Error(`Agent command was already ${record.status} and will not be retried automatically.`);
  }
  return receiptOf(record);
}

function receiptOf({ commandId, targetTurnId, status }: AgentCommandRecord): AgentCommandReceipt {
  return { commandId, turnId: targetTurnId, status, deduplicated: true };
}

/** Whether the agent may have done what it did not confirm. */
export function isDeliveryOutcomeUnknown(error: unknown): boolean {
  return isFields(error) && error['deliveryOutcome'] === 'unknown';
}
