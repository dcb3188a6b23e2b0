import { fieldsOf } from '../../fields.ts';
import { compact } from './validation.ts';

/*
 * What agents call their own stored conversations. These values are opaque: they are compared and handed back exactly as
 * the agent gave them.
 */

const agentHistoryLimits = Object.freeze({
  /** The most that one question to a runtime asks for. */
  pageSize: 100,
  /** The most that a runtime may answer. */
  nativePage: 1_000,
  nativeId: 512,
  cursor: 1_024,
});

const DEFAULT_PAGE_SIZE = 50;
const MAX_TITLE_LENGTH = 500;
const MAX_DATE_LENGTH = 64;
const NATIVE_ID_PATTERN = /^[A-Za-z0-9:._/-]{1,512}$/;

export interface AgentHistoryLocator {
  readonly providerSessionId: string;
  readonly title: string;
  readonly createdAt: string;
  readonly updatedAt: string;
  /** The agent did not say when the conversation changed, and `updatedAt` stands in for it. */
  readonly updatedAtKnown?: false;
  readonly selectedProviderId?: string;
  readonly selectedModel?: string;
  readonly selectedEffort?: string;
  readonly selectedMode?: string;
}

/** The id under which an agent keeps a conversation; null for anything else. */
export function historyNativeId(value: unknown): string | null {
  return typeof value === 'string' && NATIVE_ID_PATTERN.test(value) ? value : null;
}

/** Where a list goes on; null at its start and behind its end. */
export function historyCursor(value: unknown): string | null {
  if (value === null || value === undefined || value === '') return null;
  if (typeof value === 'string' && value.length <= agentHistoryLimits.cursor) return value;
  throw new TypeError('Native history returned an invalid continuation cursor.');
}

export function historyPageSize(value: unknown): number {
  const isSize = Number.isSafeInteger(value) && (value as number) > 0;
  return isSize ? Math.min(value as number, agentHistoryLimits.pageSize) : DEFAULT_PAGE_SIZE;
}

/** The conversations of one page of an agent's own list, in its order. One that cannot be read fails the page. */
export function historyLocators(page: unknown, limit?: number | null): AgentHistoryLocator[] {
  const most = Math.min(limit ?? agentHistoryLimits.pageSize, agentHistoryLimits.nativePage);
  if (!Array.isArray(page) || page.length > most) {
    throw new TypeError('Native history returned an invalid session page.');
  }
  return page.map(readLocator);
}

/** The same moment in UTC, as `toISOString` writes it; null when it cannot be read. */
export function historyDate(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > MAX_DATE_LENGTH) return null;
  const date = new Date(value);
  return Number.isNaN(date.getTime()) ? null : date.toISOString();
}

function readLocator(entry: unknown): AgentHistoryLocator {
  const given = fieldsOf(entry);
  const providerSessionId = historyNativeId(given['providerSessionId']);
  const updatedAt = historyDate(given['updatedAt']);
  if (providerSessionId === null || updatedAt === null) {
    throw new TypeError('Native history returned an invalid session locator.');
  }
  return compact({
    providerSessionId,
    title: shortened(given['title'], MAX_TITLE_LENGTH) ?? 'Agent session',
    createdAt: historyDate(given['createdAt']) ?? updatedAt,
    updatedAt,
    updatedAtKnown: given['updatedAtKnown'] === false ? false : undefined,
    selectedProviderId: historyNativeId(given['selectedProviderId']) ?? undefined,
    selectedModel: shortened(given['selectedModel'], 512),
    selectedEffort: shortened(given['selectedEffort'], 160),
    selectedMode: shortened(given['selectedMode'], 160),
  }) as AgentHistoryLocator;
}

function shortened(value: unknown, limit: number): string | undefined {
  return (typeof value === 'string' && value.trim().slice(0, limit)) || undefined;
}
