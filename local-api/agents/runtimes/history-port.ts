import { createHash } from 'node:crypto';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import type { AgentHistoryCoverage } from '#shared/agents/contract/display.ts';
import { historyNativeId, type AgentHistoryLocator } from '#shared/agents/contract/history.ts';
import type { AgentCapabilities } from '#shared/agents/contract/runtime.ts';
import type { AgentReportedEvent } from '../domain/session-actor.ts';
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
  hydrate?(request: { readonly signal: AbortSignal }): Promise<AgentHistoryRead>;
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
  readonly providerSessionId: string;
  readonly events: readonly AgentReportedEvent[];
  readonly coverage: 'complete' | 'partial' | 'unknown';
  readonly reason: AgentHistoryCoverage['reason'];
}

export const MAX_HISTORY_EVENTS = 10_000;

/** All turns as one, or the newest of them when they are too many. */
export function joinTurns(turns: readonly (readonly AgentReportedEvent[])[]): {
  readonly events: readonly AgentReportedEvent[];
  readonly isCut: boolean;
} {
  const told = turns.map(tellToolsOnce);
  let count = told.reduce((sum, events) => sum + events.length, 0);
  const isCut = count > MAX_HISTORY_EVENTS;
  while (count > MAX_HISTORY_EVENTS) count -= told.shift()?.length ?? count;
  return { events: told.flat(), isCut };
}

const TOOL_BEGINNINGS: readonly AgentReportedEvent['type'][] = ['tool.started', 'tool.progress'];
const TOOL_RESULTS: readonly AgentReportedEvent['type'][] = [
  'tool.completed',
  'command.output.delta',
  'file.change.updated',
];

/** Of a tool that has ended only the results count. They stand where it began. */
function tellToolsOnce(turn: readonly AgentReportedEvent[]): readonly AgentReportedEvent[] {
  const ended = new Set(turn.filter(({ type }) => type === 'tool.completed').map(({ itemId }) => itemId));
  const results = Map.groupBy(
    turn.filter(({ type }) => TOOL_RESULTS.includes(type)),
    ({ itemId }) => itemId,
  );
  return turn.flatMap((event) => {
    const { type, itemId } = event;
    const isOfTool = TOOL_BEGINNINGS.includes(type) || TOOL_RESULTS.includes(type);
    if (!itemId || !isOfTool || !ended.has(itemId)) return [event];
    const last = new Map(results.get(itemId)?.map((result) => [result.type, result]));
    results.delete(itemId);
    return [...last.values()];
  });
}

/** Checks what an agent has read of the conversation `openedId`. */
export function assertAgentHistoryRead(read: AgentHistoryRead, openedId: string): AgentHistoryRead {
  const { providerSessionId, events, coverage, reason } = read;
  if (historyNativeId(providerSessionId) === null || events.length > MAX_HISTORY_EVENTS) {
    throw new TypeError('Native history returned an invalid read result.');
  }
  const isOther = (event: AgentReportedEvent) =>
    Boolean(event.providerSessionId) && event.providerSessionId !== providerSessionId;
  if (events.some(isOther)) {
    throw new TypeError('Native history returned content for a different conversation.');
  }
  if (providerSessionId !== openedId) {
    throw new TypeError('Native history does not match the opened conversation.');
  }
  return { ...read, reason: coverage === 'complete' ? null : (reason ?? 'unverified') };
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
