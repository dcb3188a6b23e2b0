import path from 'node:path';
import type { ConversationRecord } from '#local-api/agents/conversation/conversation.ts';
import { nativeId, UNKNOWN_DATE } from '#local-api/agents/runtimes/agent-history.ts';
import { findAgentRuntime } from '#local-api/agents/runtimes/agent-runtimes.ts';
import { isOpaqueId, isRuntimeId } from '#shared/agents/contract/validation.ts';
import { BUILT_IN_AGENT } from '#shared/agents/models/model-lease.ts';
import { fieldsOf, usableText, type Fields } from '#shared/fields.ts';

/* How a conversation stands in the list on disk, and how it stood there in former days. */

/** Fields that only others use stay in it. */
export interface StoredConversation extends Omit<ConversationRecord, 'isConfirmed'> {
  /** "unavailable": its agent has lost it. "unverified": nobody knows yet whether it has it. */
  readonly availability: 'available' | 'unverified' | 'unavailable';
  readonly unavailableAt?: string | undefined;
  readonly archivedAt?: string | undefined;
  /** Somebody has taken it from the list. It is kept to know it again when its agent tells of it. */
  readonly removedAt?: string | undefined;
}

const FORMER_IDS: Readonly<Record<string, string>> = {
  opencode: BUILT_IN_AGENT,
  workbuddy: 'workbuddy-international',
};

/** Null for a damaged one. */
export function readStoredConversation(value: unknown): StoredConversation | null {
  const given = fieldsOf(value);
  const { sessionId, workspaceRoot, title, updatedAtKnown, availability, origin } = given;
  const providerSessionId = nativeId(given['providerSessionId']);
  const [createdAt, updatedAt] = [readDate(given['createdAt']), readDate(given['updatedAt'])];
  const isPlaced = typeof workspaceRoot === 'string' && path.isAbsolute(workspaceRoot);
  if (!isOpaqueId(sessionId) || !isPlaced || !providerSessionId || !createdAt || !updatedAt) return null;
  const isKnown =
    availability === 'available' || availability === 'unavailable' || availability === 'unverified';
  return {
    selectedModel: null,
    ...given,
    sessionId,
    workspaceRoot: path.resolve(workspaceRoot),
    runtimeId: resolvePersistedRuntimeId(given),
    providerSessionId,
    title: usableText(title) ?? 'Agent session',
    createdAt,
    updatedAt: updatedAtKnown === false ? UNKNOWN_DATE : updatedAt,
    availability: isKnown ? availability : origin === 'native-discovery' ? 'available' : 'unverified',
  };
}

/** One of the first list of this application, which had other names for the same. */
export function readFormerConversation(value: unknown): StoredConversation | null {
  const { id, provider, isRemoved, isMissing, isConfirmed: _, ...others } = fieldsOf(value);
  return readStoredConversation({
    ...others,
    sessionId: id,
    runtimeId: provider,
    availability: isMissing ? 'unavailable' : 'available',
    ...(isRemoved === true && { removedAt: others['updatedAt'] }),
  });
}

export function writeStoredConversation(conversation: StoredConversation): Fields {
  const { runtimeId, updatedAt } = conversation;
  const { runtime, ...stored } = conversation as StoredConversation & Fields;
  const isBuiltIn = runtimeId === BUILT_IN_AGENT;
  const kind = isBuiltIn ? 'managed-harness' : (fieldsOf(runtime)['kind'] ?? 'native-cli');
  const displayName = findAgentRuntime(runtimeId)?.displayName ?? runtimeId;
  const written = {
    terminalState: 'idle',
    lastSequence: 0,
    partial: true, // what was said is with the agent
    origin: 'marrovek',
    ...stored,
    runtime: { ...fieldsOf(runtime), id: runtimeId, displayName, kind },
    updatedAtKnown: updatedAt === UNKNOWN_DATE ? false : null,
  };
  return Object.fromEntries(
    Object.entries(written).filter(([, value]) => value !== null && value !== undefined),
  );
}

/** An agent that was called otherwise, or that nobody has named. */
function resolvePersistedRuntimeId({ runtimeId, provider, runtime, sourceScopeId }: Fields): string {
  const id = [runtimeId, provider, fieldsOf(runtime)['id']].find(isRuntimeId) ?? 'codex';
  if (id !== 'workbuddy') return FORMER_IDS[id] ?? id;
  const isChina = findAgentRuntime('workbuddy-china')!.historySource(process.env) === sourceScopeId;
  return isChina ? 'workbuddy-china' : FORMER_IDS[id]!;
}

function readDate(value: unknown): string | null {
  const date = new Date(typeof value === 'string' ? value : Number.NaN);
  return Number.isNaN(date.getTime()) ? null : date.toISOString();
}
