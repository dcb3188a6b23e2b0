import type { AgentHistoryGap } from '#shared/agents/contract/display.ts';
import type { AgentEvent } from '../agent-events/agent-event.ts';
import { textOf } from '../protocols/agent-records.ts';

/*
 * The conversations that an agent keeps itself: their list, and what was said in one. What the agent calls them is opaque:
 * it is compared and handed back exactly as it came.
 */

export interface AgentHistoryPage {
  readonly sessions: readonly StoredSession[];
  /** Where the list goes on; null behind its end. */
  readonly nextCursor: string | null;
  /** The agent deletes them when it is asked to. */
  readonly isDeletable?: boolean;
}

interface StoredSession {
  readonly providerSessionId: string;
  readonly title: string;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export const HISTORY_PAGE = 100;
const NATIVE_ID = /^[A-Za-z0-9:._/-]{1,512}$/;
const MAX_TITLE_LENGTH = 500;
const MAX_CURSOR_LENGTH = 1_024;
/** Some agents do not tell it. */
export const UNKNOWN_DATE = new Date(0).toISOString();

/** The id under which an agent keeps a conversation; null for anything else. */
export function nativeId(value: unknown): string | null {
  return typeof value === 'string' && NATIVE_ID.test(value) ? value : null;
}

/** A page of an agent's own list, without what could not be opened. */
export function readHistoryPage(
  entries: readonly { readonly [Name in keyof StoredSession]: unknown }[],
  nextCursor: unknown,
): AgentHistoryPage {
  const sessions = entries.flatMap(({ title, createdAt, ...entry }) => {
    const providerSessionId = nativeId(entry.providerSessionId);
    if (providerSessionId === null) return [];
    const updatedAt = readDate(entry.updatedAt) ?? UNKNOWN_DATE;
    const name = textOf(title, MAX_TITLE_LENGTH).trim();
    return [{ providerSessionId, title: name, createdAt: readDate(createdAt) ?? updatedAt, updatedAt }];
  });
  return { sessions, nextCursor: textOf(nextCursor, MAX_CURSOR_LENGTH) || null };
}

/** The same moment in UTC; null when it cannot be read. */
function readDate(value: unknown): string | null {
  const date = new Date(textOf(value, 64));
  return Number.isNaN(date.getTime()) ? null : date.toISOString();
}

export interface AgentHistoryRead {
  readonly events: readonly AgentEvent[];
  /** Why there may be more; null when that is all. */
  readonly gap: AgentHistoryGap | null;
}

export const MAX_HISTORY_EVENTS = 10_000;

/** All turns as one, or the newest of them when they are too many. */
export function joinTurns(turns: readonly (readonly AgentEvent[])[]): AgentHistoryRead {
  const told = turns.map(tellActivitiesOnce);
  let count = told.reduce((sum, events) => sum + events.length, 0);
  const gap = count > MAX_HISTORY_EVENTS ? 'read-limit' : null;
  while (count > MAX_HISTORY_EVENTS && told.length > 1) count -= told.shift()!.length;
  return { events: told.flat(), gap };
}

/** Of an activity only its end counts, as of what was used. It stands where that began. Some models give the next one the same name. */
function tellActivitiesOnce(turn: readonly AgentEvent[]): readonly AgentEvent[] {
  const told: AgentEvent[] = [];
  const places = new Map<AgentEvent['itemId'], number>();
  const usage = turn.findLast(({ type }) => type === 'usage.updated');
  for (const event of turn) {
    if (event.type === 'usage.updated' && event !== usage) continue;
    if (event.type !== 'activity.updated') {
      told.push(event);
      continue;
    }
    const place = places.get(event.itemId) ?? told.length;
    const known = told[place];
    const isOver = known?.type === 'activity.updated' && known.payload.status !== 'running';
    const isNext = isOver && event.payload.status === 'running';
    places.set(event.itemId, isNext ? told.length : place);
    told[isNext ? told.length : place] = event;
  }
  return told;
}

/** Tells once that the agent's store holds the conversation. The end of a turn alone does not prove it. */
export function createStoredCheck(isStored: () => Promise<boolean>, onStored: () => void) {
  let isDone = false;
  let isLooking = false;
  let isAskedAgain = false;
  return async function check(): Promise<void> {
    isAskedAgain = isLooking;
    if (isDone || isLooking) return;
    isLooking = true;
    isDone = await isStored().catch(() => false);
    isLooking = false;
    if (isDone) onStored();
    else if (isAskedAgain) await check(); // it may have been stored since that look began
  };
}
