import type { ModelConnectionErrorCode } from '#shared/agents/models/connection-error.ts';
import type { ModelConnectionConfiguration } from '#shared/agents/models/model-lease.ts';
import { parseFields, type Fields } from '#shared/fields.ts';
import type { PiApproval } from '../../protocols/pi-rpc/pi-approvals.ts';

/*
 * What the application and the program of the built-in agent say to each other, besides Pi's own protocol. Both sides
 * read this file.
 */

/** The program reads its model connection here, once. Nobody else can: no other process, no file, no environment. */
export const CONFIGURATION_DESCRIPTOR = 3;

/** A shorter key may be a word of an answer, such as "lm-studio": hidden there, it would damage files. */
const SHORTEST_SECRET = 16;

export function secretOf({ apiKey }: ModelConnectionConfiguration): string | null {
  return apiKey !== null && apiKey.length >= SHORTEST_SECRET ? apiKey : null;
}

/** "1": there is no connection, and an old conversation is only read. */
export const READ_ONLY_VARIABLE = 'MARROVEK_MODEL_CONNECTION_READ_ONLY';

/** Answers "--verify-model". */
export type VerificationAnswer =
  | { readonly verified: true }
  | { readonly verified: false; readonly code: ModelConnectionErrorCode };

/** The title of a request for permission; its message is a `PiApproval`. */
export const MARROVEK_AGENT_APPROVAL_PROTOCOL = 'marrovek.tool-approval.v1';

/** The title of a request to read outside the project; its message is the path. The user isn't asked. */
export const OUTSIDE_READ_PROTOCOL = 'marrovek.outside-read.v1';

/** With these words a tool fails that wanted to leave the project, and the agent stops. */
export const OUTSIDE_REASON = 'MarroVek blocked a tool path outside the assigned project.';

export function parseMarroVekAgentApprovalRequest({ title, message }: Fields): PiApproval | null {
  if (title !== MARROVEK_AGENT_APPROVAL_PROTOCOL || typeof message !== 'string') return null;
  return parseFields(message) as PiApproval | null;
}
