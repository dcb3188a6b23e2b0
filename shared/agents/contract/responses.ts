/*
 * Pairs the channels between page and main process with the type of their answer and with a check
 * of the value at run time. `assertAgentIpcResponse` is the way in: it finds the check by channel
 * name, runs it, and hands back what the check returns. Snapshots, lists and references go through
 * checks of their own, while plain acknowledgements and receipts are only asked to be records. A
 * check that fails throws, and nothing here catches it.
 */
import type { AgentCommandDeliveryStatus } from './constants.ts';
import {
  sanitizeAgentLocalConnectionsSnapshot,
  type AgentLocalConnectionsSnapshot,
} from './local-connections.ts';
import type { AgentDraftReference } from './references.ts';
import { sanitizeDraftReference, type AgentIpcChannel } from './requests.ts';
import type { AgentAccountState, AgentModel, AgentRuntimeInspection } from './runtime.ts';
import { assertAgentInspection, assertAgentModel } from './runtime-inspection.ts';
import {
  sanitizeAgentSessionOpenResult,
  sanitizeAgentSessionsListResponse,
  type AgentSessionOpenResult,
  type AgentSessionsListResponse,
} from './session-lists.ts';
import {
  assertAgentSessionFeedReceipt,
  assertAgentSessionSnapshot,
  type AgentSessionCursor,
  type AgentSessionFeedReceipt,
  type AgentSessionSnapshot,
} from './session-snapshot.ts';
import { assertArray, assertRecord } from './validation.ts';

/* What the main process answers. An answer that fails its check is never sent: the page gets a failure instead. */

/** What became of a command so far. */
export interface AgentCommandReceipt {
  readonly commandId: string;
  /**
   * Can be missing as well as null, so a reader has to allow for both.
   */
  readonly turnId?: string | null;
  readonly status: AgentCommandDeliveryStatus;
  /** It was sent before. */
  readonly deduplicated?: true;
}

/**
 * The answer's type for each channel name. `RESPONSE_CHECKS` takes its result types from here, so
 * a changed type also has to suit the check of its channel. Where an answer is just `object`, the
 * page learns no more than that the request went through.
 */
export interface AgentResponses {
  'agent:providers-discover': AgentRuntimeInspection;
  'agent:local-connections-discover': AgentLocalConnectionsSnapshot;
  'agent:models-list': readonly AgentModel[];
  'agent:account-read': AgentAccountState | null;
  'agent:session-create': AgentSessionSnapshot;
  'agent:session-resume': AgentSessionSnapshot | null;
  'agent:session-open': AgentSessionOpenResult;
  'agent:session-replay': AgentSessionSnapshot;
  'agent:session-attach': AgentSessionFeedReceipt;
  'agent:session-feed-ack': AgentSessionCursor & {
    readonly subscriptionId: string;
    /** False when the page must take a new snapshot. */
    readonly synchronized: boolean;
  };
  'agent:session-feed-watermark': AgentSessionCursor & {
    readonly subscriptionId: string;
    readonly acknowledgedRevision: number;
    readonly resyncRequired: boolean;
  };
  'agent:session-detach': { readonly subscriptionId: string; readonly detached: true };
  'agent:sessions-list': AgentSessionsListResponse;
  /** The copy, which can be opened. */
  'agent:session-fork': { readonly sessionId: string };
  'agent:session-archive': object;
  'agent:session-delete': object;
  'agent:session-close': object;
  'agent:reference-stage': readonly AgentDraftReference[];
  'agent:reference-revoke': object;
  'agent:reference-resolve-workspace': readonly AgentDraftReference[];
  'agent:reference-pick-workspace': readonly AgentDraftReference[];
  'agent:command-dispatch': AgentCommandReceipt;
  'agent:turn-start': AgentCommandReceipt;
  'agent:turn-steer': AgentCommandReceipt;
  'agent:turn-interrupt': AgentCommandReceipt;
  'agent:session-compact': AgentCommandReceipt;
  'agent:approval-resolve': AgentCommandReceipt;
  'agent:question-resolve': AgentCommandReceipt;
}

/**
 * Returns the answer instead of a yes or no, so that a check may build a new value. The channel
 * serves to label errors; a check that has no use for it can leave the parameter out.
 */
type Check<Answer> = (value: unknown, channel: string) => Answer;

/**
 * `never` fits every answer type, which lets one check serve many channels. The price is that the
 * compiler compares nothing: the fields of a receipt, for instance, are not looked at here, only
 * that `assertRecord` accepts the value.
 */
const record: Check<never> = (value, channel) => assertRecord(value, `${channel} response`) as never;
/**
 * Builds a new list, with the entry's place in its label, such as "agent:reference-stage[2]" for
 * the third. One entry that throws fails the whole answer.
 */
const draftReferences: Check<AgentDraftReference[]> = (value, channel) =>
  assertArray(value, `${channel} response`).map((reference, index) =>
    sanitizeDraftReference(reference, `${channel}[${index}]`),
  );

/**
 * The mapped type demands an entry for each channel, so a channel without a check does not
 * compile. Null passes only where a wrapper lets it through before the check, as for
 * "agent:session-resume" and "agent:account-read".
 */
const RESPONSE_CHECKS: { readonly [Channel in AgentIpcChannel]: Check<AgentResponses[Channel]> } = {
  'agent:providers-discover': assertAgentInspection,
  'agent:local-connections-discover': sanitizeAgentLocalConnectionsSnapshot,
  'agent:models-list': (value) => assertArray(value, 'models').map(assertAgentModel),
  'agent:account-read': (value) => (value === null ? null : (assertRecord(value, 'account state') as never)),
  'agent:session-create': assertAgentSessionSnapshot,
  'agent:session-resume': (value) => (value === null ? null : assertAgentSessionSnapshot(value)),
  'agent:session-open': sanitizeAgentSessionOpenResult,
  'agent:session-replay': assertAgentSessionSnapshot,
  'agent:session-attach': assertAgentSessionFeedReceipt,
  'agent:session-feed-ack': record,
  'agent:session-feed-watermark': record,
  'agent:session-detach': record,
  'agent:sessions-list': sanitizeAgentSessionsListResponse,
  'agent:session-fork': record,
  'agent:session-archive': record,
  'agent:session-delete': record,
  'agent:session-close': record,
  'agent:reference-stage': draftReferences,
  'agent:reference-revoke': record,
  'agent:reference-resolve-workspace': draftReferences,
  'agent:reference-pick-workspace': draftReferences,
  'agent:command-dispatch': record,
  'agent:turn-start': record,
  'agent:turn-steer': record,
  'agent:turn-interrupt': record,
  'agent:session-compact': record,
  'agent:approval-resolve': record,
  'agent:question-resolve': record,
};

/**
 * Send the returned value, not the one passed in: some checks answer with a new object or list.
 */
export function assertAgentIpcResponse<Channel extends AgentIpcChannel>(
  channel: Channel,
  value: unknown,
): AgentResponses[Channel] {
  // The type binds only compiled callers; at run time the channel may be any string. Looking at
  // own keys alone keeps a name such as "toString" from finding a function inherited from
  // Object.prototype.
  if (!Object.hasOwn(RESPONSE_CHECKS, channel)) {
    throw new TypeError(`Unknown Agent IPC channel: ${channel as string}`);
  }
  return RESPONSE_CHECKS[channel](value, channel);
}
