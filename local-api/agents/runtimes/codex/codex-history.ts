import {
  historyCursor,
  historyLocators,
  historyNativeId,
  historyPageSize,
} from '#shared/agents/contract/history.ts';
import type { Fields } from '#shared/fields.ts';
import type { AgentReportedEvent } from '../../domain/session-actor.ts';
import { readProviderMessage } from '../../domain/transcript/content-readers.ts';
import { recordsOf, textOf } from '../../protocols/agent-records.ts';
import { MAX_HISTORY_EVENTS, type AgentHistoryPage, type AgentHistoryRead } from '../history-port.ts';
import { codexPrompt, tellCodexItem } from './codex-items.ts';

/* The threads that Codex keeps: its list, and one of them. */

export type CodexRequest = (method: string, params: object) => Promise<Fields>;

const TURNS_A_PAGE = 40;
const ITEMS_A_PAGE = 100;

export async function listCodexThreads(
  request: CodexRequest,
  workspaceRoot: string,
  { cursor, limit }: { readonly cursor: string | null; readonly limit: number },
): Promise<AgentHistoryPage> {
  const page = await request('thread/list', {
    cwd: workspaceRoot,
    cursor: historyCursor(cursor),
    limit: historyPageSize(limit),
    archived: false,
    sortKey: 'updated_at',
    sortDirection: 'desc',
    useStateDbOnly: true,
  });
  const threads = recordsOf(page['data']);
  if (!Array.isArray(page['data']) || threads.some(({ id }) => historyNativeId(id) === null)) {
    throw new TypeError('Codex history returned an invalid session page.');
  }
  const ours = threads.filter(({ cwd, ephemeral }) => cwd === workspaceRoot && ephemeral !== true);
  const locators = ours.map(({ id, name, preview, createdAt, updatedAt }) => ({
    providerSessionId: id,
    title: name || preview || 'Codex session',
    createdAt: dateOf(createdAt),
    updatedAt: dateOf(updatedAt),
  }));
  return {
    supported: true,
    sessions: historyLocators(locators),
    nextCursor: historyCursor(page['nextCursor']),
  };
}

/** The newest turns first, until there are as many as a conversation can show. */
export async function readCodexThread(request: CodexRequest, threadId: string): Promise<AgentHistoryRead> {
  const told: (readonly AgentReportedEvent[])[] = [];
  const seen = new Set<string | null>();
  let count = 0;
  let cursor: string | null = null;
  do {
    if (seen.has(cursor)) throw new TypeError('Codex turn history returned a repeated pagination cursor.');
    seen.add(cursor);
    const params = { threadId, cursor, limit: TURNS_A_PAGE, sortDirection: 'desc', itemsView: 'full' };
    const page = await request('thread/turns/list', params);
    for (const turn of recordsOf(page['data'])) {
      const items =
        turn['itemsView'] === 'full' ? recordsOf(turn['items']) : await readItems(request, threadId, turn);
      const events = tellTurn(threadId, turn, items);
      count += events.length;
      if (count > MAX_HISTORY_EVENTS) break;
      told.push(events);
    }
    cursor = historyCursor(page['nextCursor']);
  } while (cursor !== null && count <= MAX_HISTORY_EVENTS);
  const isWhole = count <= MAX_HISTORY_EVENTS;
  return {
    providerSessionId: threadId,
    events: told.toReversed().flat(),
    coverage: isWhole ? 'complete' : 'partial',
    reason: isWhole ? null : 'read-limit',
  };
}

/** Of a turn that was too large for its page. */
async function readItems(
  request: CodexRequest,
  threadId: string,
  { id }: Fields,
): Promise<readonly Fields[]> {
  const items: Fields[] = [];
  let cursor: string | null = null;
  do {
    const params = { threadId, turnId: id, cursor, limit: ITEMS_A_PAGE, sortDirection: 'asc' };
    const page = await request('thread/items/list', params);
    const entries = recordsOf(page['data']);
    items.push(...recordsOf(entries.map(({ item }) => item)));
    cursor = entries.length > 0 ? historyCursor(page['nextCursor']) : null;
  } while (cursor !== null && items.length < MAX_HISTORY_EVENTS);
  return items;
}

function tellTurn(threadId: string, turn: Fields, items: readonly Fields[]): AgentReportedEvent[] {
  const turnId = textOf(turn['id']) || null;
  const event = (type: AgentReportedEvent['type'], payload: object, at: unknown): AgentReportedEvent => ({
    type,
    providerSessionId: threadId,
    turnId,
    payload: { ...payload, restored: true },
    ...(typeof at === 'number' && { emittedAt: dateOf(at) }),
  });
  const first = items.find(({ type }) => type === 'userMessage');
  const prompt = first && { ...codexPrompt(first), userMessageId: first['id'] };
  const { status, startedAt, completedAt, durationMs } = turn;
  const failure = status === 'failed' ? readProviderMessage(turn['error']) : '';
  const end = status === 'failed' || status === 'interrupted' ? status : 'completed';
  return [
    event('turn.started', { status: 'running', ...prompt }, startedAt),
    ...items
      .filter((item) => item !== first)
      .flatMap((item) => tellCodexItem(item, 'completed', { threadId, turnId }))
      .map((told) => ({ ...told, payload: { ...told.payload, restored: true } })),
    ...(failure === ''
      ? []
      : [event('provider.error', { message: failure, recoverable: true }, completedAt)]),
    event(`turn.${end}`, { status: end, ...(typeof durationMs === 'number' && { durationMs }) }, completedAt),
  ];
}

function dateOf(seconds: unknown): string {
  return new Date(typeof seconds === 'number' ? seconds * 1_000 : 0).toISOString();
}
