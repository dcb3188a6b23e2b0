import { createHash } from 'node:crypto';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { historyNativeId, type AgentHistoryLocator } from '#shared/agents/contract/history.ts';
import type { AgentCapabilities } from '#shared/agents/contract/runtime.ts';
import type { AgentEvent } from '../agent-events/agent-event.ts';
import type { AgentPersistedSession, AgentRuntimeAdapter } from './runtime-port.ts';

/* The conversations that an agent keeps itself: finding them, and reading one. */

export interface AgentSessionHistoryPort {
  /** Which of the agent's stores is read; "default" when there is nothing to tell apart. */
  readonly sourceScopeId?: string;
  discover?(page: {
    readonly cursor: string | null;
    readonly limit: number;
    readonly signal: AbortSignal;
  }): Promise<AgentHistoryPage>;
  /** Null when the agent tells nothing. */
  hydrate?(request: { readonly signal: AbortSignal }): Promise<AgentHistoryRead | null>;
}

export interface AgentHistoryPage {
  /** False when the agent keeps no list for this project. */
  readonly supported: boolean;
  readonly sessions: readonly AgentHistoryLocator[];
  readonly nextCursor: string | null;
  readonly sourceScopeId?: string;
  /** All pages of one snapshot together are everything. */
  readonly coverage?: { readonly snapshotId: string; readonly scopeComplete: boolean };
}

export interface AgentHistoryRead {
  readonly events: readonly AgentEvent[];
  /** There is more. */
  readonly isPartial: boolean;
}

export const MAX_HISTORY_EVENTS = 10_000;

/** All turns as one, or the newest of them when they are too many. */
export function joinTurns(turns: readonly (readonly AgentEvent[])[]): AgentHistoryRead {
  const told = turns.map(tellActivitiesOnce);
  let count = told.reduce((sum, events) => sum + events.length, 0);
  const isPartial = count > MAX_HISTORY_EVENTS;
  while (count > MAX_HISTORY_EVENTS) count -= told.shift()?.length ?? count;
  return { events: told.flat(), isPartial };
}

/** Of an activity only its end counts. It stands where that began. */
function tellActivitiesOnce(turn: readonly AgentEvent[]): readonly AgentEvent[] {
  const activities = turn.filter(({ type }) => type === 'activity.updated');
  const last = new Map(activities.map((event) => [event.itemId, event]));
  return turn.flatMap((event) => {
    if (event.type !== 'activity.updated') return [event];
    const end = last.get(event.itemId);
    last.delete(event.itemId);
    return end ? [end] : [];
  });
}

export function resolveAgentSessionHistoryPort(adapter: AgentRuntimeAdapter): AgentSessionHistoryPort | null {
  const port = adapter.getSessionHistoryPort?.() ?? null;
  if (port?.sourceScopeId !== undefined && historyNativeId(port.sourceScopeId) === null) {
    throw new TypeError('Agent History source identity is invalid.');
  }
  return port;
}

export function assertAgentSessionHistoryCapabilities(
  adapter: AgentRuntimeAdapter,
  { history, resume, sessionHistory }: AgentCapabilities,
  runtimeId: string,
): void {
  if (!history) return;
  const port = resolveAgentSessionHistoryPort(adapter);
  const { discovery, exactOpen, hydration } = history;
  const problems: readonly (readonly [boolean, string])[] = [
    [
      discovery === 'paged' && !port?.discover,
      'advertises paged History discovery but has no SessionHistoryPort.discover()',
    ],
    [exactOpen === 'supported' && !resume, 'advertises exact History open without native resume support'],
    [
      hydration !== 'unsupported' && !port?.hydrate,
      'advertises History hydration but has no SessionHistoryPort.hydrate()',
    ],
    [
      sessionHistory !== [discovery, exactOpen, hydration].some((each) => each !== 'unsupported'),
      'has an inconsistent sessionHistory compatibility projection',
    ],
  ];
  const problem = problems.find(([isTrue]) => isTrue);
  if (problem) throw new TypeError(`Agent runtime ${runtimeId} ${problem[1]}.`);
}

type Selectors = Readonly<Record<string, string | null | undefined>>;

/** Names the store that an agent reads, by what chooses it, such as its folder. No credentials go in. */
export function localHistorySourceScope(
  namespace: string,
  selectors: Selectors,
  defaults: Selectors,
): string {
  const chosen = JSON.stringify(sortSelectors(selectors));
  if (chosen === JSON.stringify(sortSelectors(defaults))) return 'default';
  const digest = createHash('sha256').update(JSON.stringify([namespace, sortSelectors(selectors)]));
  return `local:${digest.digest('hex')}`;
}

function sortSelectors(selectors: Selectors): readonly (readonly [string, string])[] {
  return Object.keys(selectors)
    .toSorted()
    .map((key) => [key, selectors[key] ?? ''] as const);
}

export function historyStoragePath(value: string | undefined, fallback: string, home = homedir()): string {
  const path = value || fallback;
  return resolve(path.startsWith('~/') ? join(home, path.slice(2)) : path);
}

export function assertHistorySourceScope(actual: string, expected: string): void {
  if (actual === expected) return;
  throw Object.assign(
    new Error('The Agent history source changed. Restore the original profile or refresh History.'),
    { code: 'HISTORY_SOURCE_CHANGED', retryable: false },
  );
}

interface PersistenceCheck {
  /** Looks whether the agent's store holds the conversation. */
  verify(): Promise<AgentPersistedSession | null>;
  report(session: AgentPersistedSession): void;
  isClosed(): boolean;
}

/** Tells once that a conversation is stored. The end of a turn alone does not prove it. */
export function createNativePersistenceReporter({ verify, report, isClosed }: PersistenceCheck) {
  let isConfirmed = false;
  let checking: Promise<void> | null = null;

  async function check(): Promise<void> {
    const session = await verify().catch(() => null);
    if (!session || isClosed() || isConfirmed) return;
    isConfirmed = true;
    report(session);
  }

  async function confirm(): Promise<void> {
    if (isConfirmed || isClosed()) return;
    checking ??= check().finally(() => {
      checking = null;
    });
    await checking;
  }
  return { confirm };
}
