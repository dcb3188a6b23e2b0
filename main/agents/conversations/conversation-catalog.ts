import { randomUUID } from 'node:crypto';
import { readFile, rename, rm } from 'node:fs/promises';
import { isDeepStrictEqual } from 'node:util';
import type { ConversationRecord } from '#local-api/agents/conversation/conversation.ts';
import type { FoundConversations } from '#local-api/agents/conversation/agent-host-calls.ts';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import { describeError } from '#shared/describe-error.ts';
import { parseFields } from '#shared/fields.ts';
import {
  readFormerConversation,
  readStoredConversation,
  writeStoredConversation,
  type StoredConversation,
} from './stored-conversation.ts';

/**
 * The conversations that can be opened again. What was said in them is kept by their agents; this knows their names and
 * where to ask. When it cannot be read or written, that costs the list, never a conversation.
 */
export interface ConversationCatalog {
  find(sessionId: string, rootPath: string): Promise<StoredConversation | null>;
  /** Newest first, a page at a time. */
  list(rootPath: string, page?: CatalogQuery): Promise<CatalogPage>;
  keep(record: ConversationRecord): void;
  /** Takes up what an agent keeps itself, and was never opened here. Answers what can be opened of it. */
  addFound(
    runtimeId: string,
    rootPath: string,
    page: FoundConversations,
  ): Promise<readonly StoredConversation[]>;
  /** Going on with it, or finding it again, does not bring it back. */
  archive(sessionId: string, isArchived: boolean): void;
  /** With `isDeleted` its agent has nothing of it any more, either. */
  remove(sessionId: string, isDeleted: boolean): void;
  /** Its agent no longer has it: it is listed again when the agent tells of it. */
  miss(sessionId: string): void;
  /** Completes when all is on the disk. */
  flush(): Promise<void>;
}

export interface CatalogQuery {
  readonly cursor?: string | undefined;
  readonly includeArchived?: boolean | undefined;
}

interface CatalogPage {
  readonly sessions: readonly StoredConversation[];
  /** Where the list goes on; null behind its end. */
  readonly nextCursor: string | null;
}

const VERSION = 2;
/** Changes that come close together are written once. */
const WRITE_DELAY_MS = 1_000;
const PAGE = 500;

/** `formerPath`: where this application kept the list at first. It is taken over once. */
export function createConversationCatalog(filePath: string, formerPath: string): ConversationCatalog {
  const known = new Map<string, StoredConversation>();
  let isRead = false;
  let isWritten = true;
  let hasFormer = false;
  const records = read()
    .catch((error: unknown) => {
      console.warn('The list of conversations could not be read:', describeError(error));
    })
    .then(() => known);
  let timer: NodeJS.Timeout | undefined;
  let writing = Promise.resolve();

  /** What has changed since the start goes before what is stored. */
  async function read(): Promise<void> {
    const stored = await readList(filePath, 'records', VERSION);
    const former = await readList(formerPath, 'conversations', 1);
    const all = [
      ...(former ?? []).map(readFormerConversation),
      ...(stored ?? []).map(readStoredConversation),
    ];
    const changed = [...known.values()];
    for (const each of [...all, ...changed]) if (each) known.set(each.sessionId, each);
    isRead = true;
    hasFormer = former !== null;
    if (hasFormer) schedule();
  }

  function change(apply: () => void): void {
    void records.then(apply);
    schedule();
  }

  function schedule(): void {
    isWritten = false;
    timer ??= setTimeout(() => void write(), WRITE_DELAY_MS);
  }

  function write(): Promise<void> {
    clearTimeout(timer);
    timer = undefined;
    writing = writing.then(async () => {
      await records;
      try {
        if (!isRead) await read(); // to write over it would lose the list
        isWritten = true;
        const stored = [...known.values()].toSorted(compare).map(writeStoredConversation);
        const list = { version: VERSION, records: stored, truncated: false };
        await writeDurableFile(filePath, `${JSON.stringify(list, null, 2)}\n`);
        if (hasFormer) await rm(formerPath, { force: true });
        hasFormer = false;
      } catch (error) {
        isWritten = false;
        console.warn('The list of conversations could not be written:', describeError(error));
      }
    });
    return writing;
  }

  function mark(sessionId: string, sign: Partial<StoredConversation>): void {
    change(() => {
      const record = known.get(sessionId);
      if (record) known.set(sessionId, { ...record, ...sign });
    });
  }

  return Object.freeze({
    async find(sessionId: string, rootPath: string) {
      const record = (await records).get(sessionId);
      return record?.workspaceRoot === rootPath && !record.removedAt ? record : null;
    },
    async list(rootPath: string, { cursor, includeArchived = false }: CatalogQuery = {}) {
      const listed = [...(await records).values()]
        .filter((record) => record.workspaceRoot === rootPath && isListed(record, includeArchived))
        .toSorted(compare);
      const last = cursor ? readCursor(cursor) : null;
      const rest = last ? listed.filter((record) => compare(record, last) > 0) : listed;
      const sessions = rest.slice(0, PAGE);
      return { sessions, nextCursor: rest.length > PAGE ? cursorOf(sessions.at(-1)!) : null };
    },
    keep({ isConfirmed, ...record }: ConversationRecord) {
      // Before the agent has stored it, it cannot be opened again.
      if (!isConfirmed) return;
      change(() => {
        const old = known.get(record.sessionId);
        if (old?.removedAt) return; // its process tells of it while it ends
        for (const [id, other] of known) {
          // It may have been found in the agent's own list a moment ago.
          if (id !== record.sessionId && isSameNative(other, record)) known.delete(id);
        }
        known.set(record.sessionId, {
          ...old,
          ...record,
          availability: 'available',
          unavailableAt: undefined,
        });
      });
    },
    async addFound(runtimeId: string, rootPath: string, page: FoundConversations) {
      const { sessions, sourceScopeId, isDeletable = false } = page;
      const place = { runtimeId, workspaceRoot: rootPath, sourceScopeId };
      const ofAgent = [...(await records).values()].filter(
        (record) => record.runtimeId === runtimeId && record.workspaceRoot === rootPath,
      );
      const byNativeId = new Map(ofAgent.map((record) => [record.providerSessionId, record]));
      const found = sessions.map((session): StoredConversation => {
        const native = { ...place, ...session, isDeletable, availability: 'available' } as const;
        const same = byNativeId.get(session.providerSessionId);
        const old =
          same && isSameNative(same, native) ? same : ofAgent.find((each) => isSameNative(each, native));
        if (!old) {
          const origin = { origin: 'native-discovery' };
          return { sessionId: randomUUID(), selectedModel: null, ...native, ...origin };
        }
        // Somebody may have gone on with it elsewhere.
        const updatedAt = old.updatedAt < session.updatedAt ? session.updatedAt : old.updatedAt;
        return {
          ...old,
          sourceScopeId,
          isDeletable,
          updatedAt,
          availability: 'available',
          unavailableAt: undefined,
        };
      });
      const news = found.filter((each) => !isDeepStrictEqual(each, known.get(each.sessionId)));
      for (const each of news) known.set(each.sessionId, each);
      if (news.length > 0) schedule();
      return found.filter((each) => !each.removedAt);
    },
    archive: (sessionId: string, isArchived: boolean) =>
      mark(sessionId, { archivedAt: isArchived ? new Date().toISOString() : undefined }),
    remove(sessionId: string, isDeleted: boolean) {
      if (isDeleted) change(() => known.delete(sessionId));
      else mark(sessionId, { title: '', removedAt: new Date().toISOString() });
    },
    miss: (sessionId: string) =>
      mark(sessionId, { availability: 'unavailable', unavailableAt: new Date().toISOString() }),
    flush: async () => (isWritten ? writing : write()),
  });
}

/** Null for a file that is not there, or that holds no list: that one is put aside. */
async function readList(file: string, name: string, newest: number): Promise<readonly unknown[] | null> {
  const text = await readFile(file, 'utf8').catch(allowMissing);
  if (text === null) return null;
  const { version, [name]: list } = parseFields(text) ?? {};
  if (Number(version) > newest) throw new Error('It was written by a newer version.');
  if (Array.isArray(list)) return list;
  await rename(file, `${file}.corrupt.${Date.now()}`);
  return null;
}

export function isListed(record: StoredConversation, includeArchived: boolean): boolean {
  const isThere = !record.removedAt && record.availability === 'available';
  return isThere && (includeArchived || !record.archivedAt);
}

/** The agent may keep it in two places: those are two. */
function isSameNative(
  one: Pick<StoredConversation, 'runtimeId' | 'workspaceRoot' | 'providerSessionId' | 'sourceScopeId'>,
  other: typeof one,
): boolean {
  const [scope, otherScope] = [one.sourceScopeId, other.sourceScopeId];
  return (
    one.providerSessionId === other.providerSessionId &&
    one.runtimeId === other.runtimeId &&
    one.workspaceRoot === other.workspaceRoot &&
    (scope === undefined || otherScope === undefined || scope === otherScope)
  );
}

type Place = Pick<StoredConversation, 'updatedAt' | 'sessionId'>;

/** The newest first; those of one moment by their ids. */
function compare(one: Place, other: Place): number {
  if (one.updatedAt !== other.updatedAt) return one.updatedAt > other.updatedAt ? -1 : 1;
  return one.sessionId < other.sessionId ? -1 : Number(one.sessionId > other.sessionId);
}

function cursorOf({ updatedAt, sessionId }: Place): string {
  return `${updatedAt}/${sessionId}`;
}

function readCursor(cursor: string): Place {
  const [updatedAt = '', sessionId = ''] = cursor.split('/');
  return { updatedAt, sessionId };
}
