/*
 * Describes the inputs that drive the session reducer, told apart by their `type`. Events come
 * from the agent, commands follow what was sent to it, and submissions follow one attempt to hand
 * over a start. Command, operation and adapter generation together let the reducer drop answers
 * that belong to an earlier attempt.
 */
import type { AgentEvent } from '#shared/agents/contract/agent-event.ts';
import type {
  AgentCommandDeliveryStatus,
  AgentTurnTerminalState,
} from '#shared/agents/contract/constants.ts';
import type { AgentHistoryCoverage } from '#shared/agents/contract/display.ts';
import type { AgentCommandRecord, AgentPendingSubmission } from '#shared/agents/contract/session-control.ts';

/** Everything that changes the state of a conversation. */
export type AgentControlInput =
  | { readonly type: 'adapter.attached' }
  | {
      readonly type: 'adapter.exited';
      /** An older adapter's end changes nothing. */
      readonly adapterGeneration?: number;
      /**
       * Without one, the reducer uses `provider-exited`.
       */
      readonly reason?: string;
    }
  | { readonly type: 'event.accepted'; readonly event: AgentEvent }
  /** Nobody knows any longer what the agent is doing. */
  | { readonly type: 'recovery.unconfirmed'; readonly reason?: string }
  | {
      /**
       * The reducer stores neither the coverage nor its reason; this input just makes a new
       * revision.
       */
      readonly type: 'history.loaded';
      readonly coverage: AgentHistoryCoverage['coverage'];
      readonly reason?: AgentHistoryCoverage['reason'];
    }
  | { readonly type: 'command.received'; readonly command: AgentReceivedCommand }
  | AgentCommandTransition
  | ({ readonly type: 'queue.dispatch-reserved' } & AgentSubmissionIdentity)
  | {
      readonly type: 'submission.prepared';
      readonly submission: AgentPendingSubmission;
      /**
       * Preferred to the time of the turn's start event when that event arrives.
       */
      readonly startedAtMs?: number | null;
    }
  | ({ readonly type: 'submission.accepted' } & AgentSubmissionIdentity & {
        readonly turnId: string;
        readonly userMessageId?: string | null;
        /** The turn was over before its start was answered. */
        readonly terminalOutcome?: AgentTurnTerminalState | null;
      })
  | ({ readonly type: 'submission.outcome-unknown' } & AgentSubmissionIdentity & {
        readonly error?: string;
        readonly userMessageId?: string | null;
      })
  | ({ readonly type: 'submission.abandoned' } & AgentSubmissionIdentity);

/**
 * Id and kind are enough: missing ids become null, and any status but `queued` is read as
 * `dispatching`.
 */
export type AgentReceivedCommand = Pick<AgentCommandRecord, 'commandId' | 'kind'> &
  Partial<AgentCommandRecord>;

/** One attempt to hand a start to one adapter. */
export interface AgentSubmissionIdentity {
  readonly commandId: string;
  readonly operationId: string;
  /**
   * The state raises this number by one each time an adapter is attached.
   */
  readonly adapterGeneration: number;
}

export interface AgentCommandTransition {
  /**
   * The part after the dot becomes the record's status. `queued` is excluded because a command is
   * queued only on receipt.
   */
  readonly type: `command.${Exclude<AgentCommandDeliveryStatus, 'queued'>}`;
  readonly commandId: string;
  /**
   * Compared only when the record has one too.
   */
  readonly operationId?: string | null;
  readonly turnId?: string | null;
  readonly userMessageId?: string | null;
  readonly error?: string | null;
}
