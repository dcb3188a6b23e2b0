/*
 * Turns loosely typed values from agent events into the strings, lists and records that a display
 * holds. Text goes through one reader that answers with an empty string for any other type, so
 * callers test for emptiness and not for type. The message reader calls itself, because errors
 * arrive as JSON inside strings and as records inside records.
 */
import type { AgentEvent } from '#shared/agents/contract/agent-event.ts';
import { AGENT_APPROVAL_DECISIONS, type AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type {
  AgentActivityStatus,
  AgentApproval,
  AgentQuestionPrompt,
} from '#shared/agents/contract/display.ts';
import { fieldsOf, isFields, type Fields } from '#shared/fields.ts';

/*
 * Reads what a display shows out of what agents have sent. Any value may come; one of the wrong kind counts as not there,
 * and one that is too large is cut.
 */

const STATUS_ALIASES: Readonly<Record<string, AgentActivityStatus>> = {
  queued: 'queued',
  running: 'running',
  working: 'running',
  pending: 'pending',
  'in-progress': 'in-progress',
  in_progress: 'in-progress',
  'waiting-for-user': 'waiting-for-user',
  waiting_for_user: 'waiting-for-user',
  completed: 'completed',
  complete: 'completed',
  done: 'completed',
  succeeded: 'succeeded',
  success: 'succeeded',
  failed: 'failed',
  failure: 'failed',
  error: 'failed',
  warning: 'warning',
  blocked: 'blocked',
  cancelled: 'cancelled',
  canceled: 'cancelled',
  interrupted: 'interrupted',
};

export function normalizeAgentActivityStatus(
  value: unknown,
  fallback: AgentActivityStatus,
): AgentActivityStatus {
  const status = readString(value).trim().toLowerCase();
  if (status === '') return fallback;
  // Only a blank or non-string status takes the fallback; a word that is not in the table becomes
  // unknown. So ' Done ' gives completed and 'paused' gives unknown. The own-property check keeps
  // inherited names such as 'constructor' from being found.
  return Object.hasOwn(STATUS_ALIASES, status) ? (STATUS_ALIASES[status] ?? fallback) : 'unknown';
}

export function readString(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

export function nullableString(value: unknown): string | null {
  return readString(value) || null;
}

export function readRecordArray(value: unknown, most = 20): readonly Fields[] {
  // Filters before it cuts, so entries of the wrong kind do not use up the limit. The list reader
  // for questions and options cuts first, and there they do.
  return Array.isArray(value) ? value.filter(isFields).slice(0, most) : [];
}

export function readQuestions(value: unknown): AgentQuestionPrompt[] {
  return listOf(value, 8).flatMap((entry) => {
    const question = readString(entry['question']).slice(0, 2_000);
    // A question without text is dropped together with its options, while a missing header only
    // becomes an empty string.
    if (question === '') return [];
    return [
      {
        header: readString(entry['header']).slice(0, 80),
        question,
        multiple: Boolean(entry['multiple']),
        custom: entry['custom'] !== false,
        ...(entry['masked'] === true && { masked: true as const }),
        options: listOf(entry['options'], 20).flatMap((option) => {
          const label = readString(option['label']).slice(0, 200);
          return label === ''
            ? []
            : [{ label, description: readString(option['description']).slice(0, 600) }];
        }),
      },
    ];
  });
}

/** The records among the first entries. */
function listOf(value: unknown, most: number): readonly Fields[] {
  return Array.isArray(value) ? value.slice(0, most).filter(isFields) : [];
}

export function readNetworkApprovalContext(value: unknown): AgentApproval['networkApprovalContext'] {
  const { host, protocol } = fieldsOf(value);
  const context = { host: readString(host).trim(), protocol: readString(protocol).trim() };
  return context.host && context.protocol ? context : null;
}

/** Without any that is known, the plain three. */
export function readApprovalDecisions(value: unknown): readonly AgentApprovalDecision[] {
  const given: readonly unknown[] = Array.isArray(value) ? value : [];
  // Keeps the order in which the agent gave them and drops whatever is not known. An empty outcome
  // leads to the default below.
  const decisions = given.flatMap((each) => AGENT_APPROVAL_DECISIONS.filter((known) => known === each));
  return decisions.length > 0 ? decisions : ['accept', 'decline', 'cancel'];
}

const MAX_MESSAGE = 32_768;

/** The words of a message or an error, in whatever an agent has wrapped them. */
export function readProviderMessage(value: unknown, depth = 0): string {
  if (depth > 4) return '';
  if (typeof value === 'string') {
    const text = value.trim();
    // Matches text that is as a whole a JSON object or array, with or without a three-digit number
    // before it. From '400: {"error":{"message":"Bad key"}}' the part from the first brace on is
    // parsed, which yields 'Bad key'. When no words come out of the JSON, the trimmed text itself
    // is the message.
    const wrapped = /^(?:\d{3}:? )?(\{[^]*\}|\[[^]*\])$/.exec(text)?.[1];
    return (wrapped && readProviderMessage(parseJson(wrapped), depth + 1)) || text.slice(0, MAX_MESSAGE);
  }
  if (!isFields(value)) return '';
  const { error, message } = value;
  // The message inside the error is tried before the one beside it. The error as such comes last,
  // which covers an error that is a plain string.
  return (
    readProviderMessage(fieldsOf(error)['message'], depth + 1) ||
    readProviderMessage(message, depth + 1) ||
    readProviderMessage(error, depth + 1)
  );
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text) as unknown;
  } catch {
    return null;
  }
}

const USAGE_KEYS = ['inputTokens', 'outputTokens', 'cachedTokens', 'cost', 'contextWindow', 'tokens'];

export function pickUsage(payload: Fields): Record<string, number> {
  const numbers = USAGE_KEYS.flatMap((key): [string, number][] => {
    // NaN and Infinity are left out; JSON would turn them into null.
    const value = payload[key];
    return typeof value === 'number' && Number.isFinite(value) ? [[key, value]] : [];
  });
  return Object.fromEntries(numbers);
}

/** Names the activity that the event tells of. */
export function activityId(event: AgentEvent): string {
  const id = `activity:${event.itemId ?? event.turnId ?? event.type}`;
  if (event.type !== 'reasoning.summary.delta') return id;
  const { summaryIndex } = event.payload;
  // Gives each summary of an item an entry of its own. An index that is missing or not an integer
  // counts as 0, so item 'r1' then gives 'activity:r1:summary:0'.
  return `${id}:summary:${Number.isSafeInteger(summaryIndex) ? summaryIndex : 0}`;
}
