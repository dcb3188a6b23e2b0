/*
 * Holds, for each event type, the payload fields that `sanitizeAgentEventPayload` keeps: it walks
 * the list and copies what the payload has of it. The groups at the top are spread into the lists,
 * so a change to one group reaches each event type that uses it. A field that its list lacks is
 * dropped there without an error, so a new payload field has to be added here too.
 */
import type { AgentEventPayloadMap } from './agent-event.ts';
import type { AgentEventType } from './constants.ts';

/**
 * `as const` keeps these names as literal types; as plain strings they would not fit the key check
 * of `PAYLOAD_KEYS`.
 */
const restored = ['restored'] as const;
const textUpdate = ['updateMode', 'streaming', 'truncated', ...restored] as const;
const session = ['title', 'status'] as const;
const turnEnd = ['status', 'message', 'durationMs', ...restored] as const;
const attempts = ['attempt', 'maxAttempts', 'maxRetries'] as const;
const diagnostic = ['code', 'stage', 'source', 'actions', 'message', 'recoverable', 'diagnostic'] as const;
const blocking = ['requestId', 'kind', 'title', 'command', 'cwd', 'reason'] as const;

const activityFields = [
  'kind',
  'tool',
  'label',
  'description',
  'status',
  'input',
  'arguments',
  'command',
  'cwd',
  'path',
  'query',
  'changes',
  'outputPreview',
  'result',
  'error',
  'content',
  'detail',
  'metadata',
  'recoverable',
  'exitCode',
  'duration',
  'durationMs',
  'elapsedMs',
  'diff',
  'patch',
  'outputPaths',
  'truncated',
] as const;
/**
 * `command.output.delta` spreads `activityFields` itself, to put `delta` and `updateMode` before
 * `restored`. Spreading `textUpdate` there would name `truncated` twice.
 */
const activity = [...activityFields, ...restored] as const;

/**
 * `keyof` of a union gives only the keys that its members share. The conditional takes the members
 * one at a time, so `{ a } | { b }` gives `'a' | 'b'` instead of `never`.
 */
type AnyKey<Payload> = Payload extends unknown ? keyof Payload : never;

/** The fields of each type that are kept, in the order in which they are kept. */
export const PAYLOAD_KEYS: {
  /**
   * A type without a list, or a name that no variant of its payload has, fails to compile. A
   * payload field that was left out of its list does not.
   */
  readonly [Type in AgentEventType]: readonly AnyKey<AgentEventPayloadMap[Type]>[];
} = {
  'session.started': session,
  'session.resumed': session,
  'session.updated': session,
  'session.closed': ['status'],
  'turn.started': [
    'prompt',
    'recoveryOfTurnId',
    'userMessageId',
    'submissionId',
    'status',
    'referenceDisplays',
    'promptMentions',
    'model',
    'effort',
    'mode',
    ...restored,
  ],
  'turn.completed': [
    'status',
    'durationMs',
    'completionQuality',
    'failureScope',
    'failureCode',
    'retryable',
    'transportHealth',
    'sideEffects',
    'diagnostic',
    ...restored,
  ],
  'turn.failed': turnEnd,
  'turn.interrupted': turnEnd,
  'user.message': [
    'text',
    'clientUserMessageId',
    'userMessageId',
    'submissionId',
    'referenceDisplays',
    'promptMentions',
    ...restored,
  ],
  'assistant.delta': ['delta', 'text', ...textUpdate],
  'assistant.completed': ['text', ...textUpdate],
  'reasoning.summary.delta': ['delta', 'text', 'summaryIndex', 'completed', 'boundary', ...textUpdate],
  'plan.updated': ['text', 'steps', 'explanation', 'completed', ...textUpdate],
  'tool.started': activity,
  'tool.progress': activity,
  'tool.completed': activity,
  'command.output.delta': [...activityFields, 'delta', 'updateMode', ...restored],
  'file.change.updated': activity,
  'usage.updated': [
    'inputTokens',
    'outputTokens',
    'totalTokens',
    'cachedTokens',
    'cost',
    'contextWindow',
    'tokens',
  ],
  'approval.requested': [
    ...blocking,
    'availableDecisions',
    'commandActions',
    'networkApprovalContext',
    'grantRoot',
    'proposedExecpolicyAmendment',
    'proposedNetworkPolicyAmendments',
  ],
  'approval.resolved': [...blocking, 'decision'],
  'question.requested': [...blocking, 'questions'],
  'question.resolved': [...blocking, 'resolution', 'rejected'],
  'provider.activity': activity,
  'provider.connection.updated': ['scope', 'requestId', 'recoveryId', 'state', 'message', ...attempts],
  'provider.warning': [...diagnostic, ...attempts],
  'provider.error': diagnostic,
};
