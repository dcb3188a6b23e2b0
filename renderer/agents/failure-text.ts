/*
 * Turns failures and failed activities into sentences for the user. failureText looks the code up
 * in one table and leaves codes without an entry to explainFailure. isSilent reads the same table,
 * so its result follows the message a code is mapped to. problemText goes by the kind of problem
 * instead and does not use the table.
 */
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import type { PageMessageId } from '#localization/message-ids.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { Failure } from '#shared/coded-error.ts';
import type { AgentActivity } from '#shared/agents/contract/display.ts';
import type { AgentReferenceRefusal } from '#shared/agents/contract/reference-input.ts';

/**
 * The record is typed over all refusals, so a new one in the contract does not compile until it
 * has a text here.
 */
export const REFERENCE_TEXTS: Readonly<Record<AgentReferenceRefusal, PageMessageId>> = {
  'reference-size': 'agent.reference.tooLarge',
  'reference-total-size': 'agent.reference.tooLarge',
  'reference-limit': 'agent.reference.tooMany',
  'file-unsupported': 'agent.reference.notAccepted',
  'reference-elsewhere': 'agent.reference.workspaceMismatch',
  'reference-gone': 'agent.reference.gone',
};

/**
 * The keys are plain strings, so a code without an entry is no type error: the lookup gives
 * undefined, which callers have to handle.
 */
const TEXTS: Readonly<Record<string, PageMessageId>> = {
  ...REFERENCE_TEXTS,
  PROMPT_QUEUE_FULL: 'agent.failure.queueFull',
  PROMPT_TOO_LONG: 'agent.failure.tooLong',
  MODEL_NOT_CHOSEN: 'agent.failure.noModel',
  INSTRUCTIONS_REFUSED: 'agent.failure.instructions',
  MODEL_CONNECTION_CHANGED: 'agent.failure.connectionChanged',
  CONVERSATION_NOT_KEPT: 'agent.lifecycle.notKept',
  CONVERSATION_GONE: 'agent.lifecycle.notKept',
  RESUME_UNSUPPORTED: 'agent.lifecycle.resumeUnsupported',
  SOURCE_CHANGED: 'agent.lifecycle.sourceChanged',
  HISTORY_CURSOR_LOOP: 'agent.history.endless',
  SESSION_UNSAVED: 'agent.failure.unsaved',
  SESSION_DUPLICATE: 'agent.failure.openElsewhere',
  SESSION_STALE: 'agent.lifecycle.ended',
  AGENT_ENDED: 'agent.lifecycle.ended',
  HOST_EXITED: 'agent.lifecycle.ended',
  HOST_CLOSED: 'agent.lifecycle.ended',
  HOST_CLOSING: 'agent.lifecycle.ended',
  HOST_CRASHED: 'agent.lifecycle.ended',
  HOST_DELIVERY_UNKNOWN: 'agent.failure.silent',
  HOST_UNRESPONSIVE: 'agent.failure.silent',
  HOST_BUDGET_EXHAUSTED: 'common.failure.tooManyTabs',
  HOST_MEMORY_BUDGET: 'agent.failure.overloaded',
  HOST_AGGREGATE_MEMORY_BUDGET: 'agent.failure.overloaded',
  HOST_CPU_BUDGET: 'agent.failure.overloaded',
};

/** The agent does not answer: one may want to end its program. */
export function isSilent({ code }: Failure): boolean {
  // The message is compared, not the code, so giving HOST_UNRESPONSIVE another text would also
  // change this result. A failure without a code finds no entry and is not silent.
  return TEXTS[code ?? ''] === 'agent.failure.silent';
}

/** What was refused or has gone wrong, in the user's language. What an agent itself has said stays in its words. */
export function failureText(failure: Failure, t: MessageFormatter, agentName: string): string {
  // The agent's name is isolated before it goes into the text, so that a name in the other writing
  // direction cannot disturb the order of the sentence.
  const text = TEXTS[failure.code ?? ''];
  return text ? t(text, { agent: bidiIsolate(agentName) }) : explainFailure(failure, t);
}

/**
 * Without a problem kind, the label serves as the failure's message and is explained together with
 * the code. With one, the kind completes the message key and the label becomes the name inserted
 * into the text.
 */
export function problemText(
  { problem, label, code }: AgentActivity,
  t: MessageFormatter,
  agentName: string,
): string {
  if (!problem) return explainFailure({ message: label, code }, t);
  return t(`agent.problem.${problem}`, { agent: bidiIsolate(agentName), name: bidiIsolate(label) });
}
