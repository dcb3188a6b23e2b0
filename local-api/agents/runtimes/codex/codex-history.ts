/*
 * Reads the threads that Codex keeps and turns them into the program's own history. The list is
 * one request, narrowed to the workspace. A single thread is read in pages from its newest turn
 * backwards, with a further paged request for each turn whose items did not come in full, and is
 * put in order at the end. If Codex does not know pages, the whole thread is requested at once.
 * Both ways turn a turn into events through the same function.
 */
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { eventsOfTurn, type AgentEvent } from '../../agent-events/agent-event.ts';
import { readMessage } from '../../agent-events/read-message.ts';
import { recordsOf, textOf } from '../../protocols/agent-records.ts';
import { METHOD_NOT_FOUND } from '../../transports/json-rpc-dialect.ts';
import {
  HISTORY_PAGE,
  joinTurns,
  MAX_HISTORY_EVENTS,
  readHistoryPage,
  type AgentHistoryPage,
  type AgentHistoryRead,
} from '../agent-history.ts';
import { codexPrompt, tellCodexItem } from './codex-items.ts';

/* The threads that Codex keeps: its list, and one of them. */

export type CodexRequest = (method: string, params: object) => Promise<Fields>;

const TURNS_A_PAGE = 40;
const ITEMS_A_PAGE = 100;
/** An older Codex tells a thread only as a whole, and refuses to tell pages with this or with `METHOD_NOT_FOUND`. */
const UNKNOWN_METHOD = /(?:unknown|unsupported) (?:method|variant)|method not found/iu;

export async function listCodexThreads(
  request: CodexRequest,
  workspaceRoot: string,
  cursor: string | null,
): Promise<AgentHistoryPage> {
  // Newest first, so that the first page holds what was used last.
  const page = await request('thread/list', {
    cwd: workspaceRoot,
    cursor,
    limit: HISTORY_PAGE,
    archived: false,
    sortKey: 'updated_at',
    sortDirection: 'desc',
    useStateDbOnly: true,
  });
  // Checked again here, so that a thread of another folder or a passing one is left out whatever
  // the answer holds. A page may therefore have fewer entries than its limit.
  const ours = recordsOf(page['data']).filter(
    ({ cwd, ephemeral }) => cwd === workspaceRoot && ephemeral !== true,
  );
  const entries = ours.map(({ id, name, preview, createdAt, updatedAt }) => ({
    providerSessionId: id,
    title: name || preview || 'Codex session',
    createdAt: dateOf(createdAt),
    updatedAt: dateOf(updatedAt),
  }));
  return readHistoryPage(entries, page['nextCursor']);
}

export async function readCodexThread(request: CodexRequest, threadId: string): Promise<AgentHistoryRead> {
  try {
    return await readPages(request, threadId);
  } catch (error) {
    // Some versions refuse with a general code and name the unknown variant only in the message,
    // so both are looked at.
    const isOld = fieldsOf(error)['code'] === METHOD_NOT_FOUND || UNKNOWN_METHOD.test(String(error));
    // A full disk or a lost connection must not be taken for an old version.
    if (!isOld) throw error;
    const { thread } = await request('thread/read', { threadId, includeTurns: true });
    return joinTurns(
      recordsOf(fieldsOf(thread)['turns']).map((turn) => tellTurn(turn, recordsOf(turn['items']))),
    );
  }
}

/** The newest turns first, until there are as many as a conversation can show. */
async function readPages(request: CodexRequest, threadId: string): Promise<AgentHistoryRead> {
  // One list per turn: the turns are reversed later, but the events within each must keep their
  // order.
  const told: (readonly AgentEvent[])[] = [];
  const seen = new Set<string | null>();
  let count = 0;
  let cursor: string | null = null;
  do {
    // A cursor that comes back would lead round in a circle for ever. The first page counts as
    // `null`.
    if (seen.has(cursor)) throw new TypeError('Codex turn history returned a repeated pagination cursor.');
    seen.add(cursor);
    const params = { threadId, cursor, limit: TURNS_A_PAGE, sortDirection: 'desc', itemsView: 'full' };
    const page = await request('thread/turns/list', params);
    for (const turn of recordsOf(page['data'])) {
      const items =
        turn['itemsView'] === 'full' ? recordsOf(turn['items']) : await readItems(request, threadId, turn);
      const events = tellTurn(turn, items);
      // Counted before the turn is kept, so the count also tells afterwards that something was
      // left out.
      count += events.length;
      // Turns are kept whole or not at all. Were the limit 10, turns of 6 and 5 events would give
      // a count of 11: the 6 stay, the 5 are dropped, and the loop below ends too.
      if (count > MAX_HISTORY_EVENTS) break;
      told.push(events);
    }
    cursor = textOf(page['nextCursor']) || null;
  } while (cursor !== null && count <= MAX_HISTORY_EVENTS);
  // Read from the newest to the oldest, but told from the oldest on.
  return { events: told.toReversed().flat(), gap: count > MAX_HISTORY_EVENTS ? 'read-limit' : null };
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
    // Oldest first, unlike the turns: these items go straight into the turn without being
    // reversed.
    const params = { threadId, turnId: id, cursor, limit: ITEMS_A_PAGE, sortDirection: 'asc' };
    const page = await request('thread/items/list', params);
    const entries = recordsOf(page['data']);
    items.push(...recordsOf(entries.map(({ item }) => item)));
    // An empty page ends the reading even if it names a further cursor.
    cursor = entries.length > 0 ? textOf(page['nextCursor']) || null : null;
  } while (cursor !== null && items.length < MAX_HISTORY_EVENTS);
  // The last page is added whole, so there can be somewhat more than the limit.
  return items;
}

/**
 * The turn's start carries the first prompt, then come the other items, the error if it failed,
 * and its end.
 */
function tellTurn({ id, status, error }: Fields, items: readonly Fields[]): AgentEvent[] {
  const event = eventsOfTurn(textOf(id) || null);
  const first = items.find(({ type }) => type === 'userMessage');
  // Compared as objects, so that only the first prompt is left out. A later message of the user in
  // the same turn stays an event of its own.
  const others = items.filter((item) => item !== first);
  const message = status === 'failed' ? readMessage(error) : '';
  // Every item is told as over, since nothing in a restored turn is still to come. A status other
  // than failed or interrupted ends as completed.
  return [
    event('turn.started', first ? codexPrompt(first) : {}),
    ...others.flatMap((item) => tellCodexItem(item, true, event)),
    ...(message === '' ? [] : [event('notice', { kind: 'error', message })]),
    event(status === 'failed' || status === 'interrupted' ? `turn.${status}` : 'turn.completed', {}),
  ];
}

function dateOf(seconds: unknown): string {
  // Codex counts in seconds and `Date` in milliseconds: 60 becomes 1970-01-01T00:01:00.000Z.
  // Anything but a number becomes the start of 1970.
  return new Date(typeof seconds === 'number' ? seconds * 1_000 : 0).toISOString();
}
