import {
  DATABASE_BUDGET,
  DATABASE_PREVIEW_VERSION,
  databaseError,
} from '#shared/previews/databases/database-contract.ts';
import type {
  DatabaseInfo,
  DatabaseOpenRequest,
  DatabasePage,
  DatabaseReadRequest,
} from '#shared/previews/databases/database-records.ts';
import type { Unchecked } from '#shared/bridge-member.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import { createDatabaseSession, type DatabaseHosts, type DatabaseSession } from './database-session.ts';

/** The canonical path of the project that the window names; fails when the window has no such project, or no longer. */
type Authorize = () => Promise<string>;

/** The open databases of all windows. A window is known by the id of its page. */
export interface DatabasePreviewService {
  open(owner: number, request: Unchecked<DatabaseOpenRequest>, authorize: Authorize): Promise<DatabaseInfo>;
  /** After any failure the session has ended, and the window opens the file again. */
  page(owner: number, request: Unchecked<DatabaseReadRequest>, authorize: Authorize): Promise<DatabasePage>;
  close(owner: number, id: unknown): Promise<void>;
  closeRoot(owner: number, root: string): Promise<void>;
  closeOwner(owner: number): Promise<void>;
  closeAll(): Promise<void>;
  sessionCount(): number;
}

interface Entry {
  readonly owner: number;
  root: unknown;
  readonly session: DatabaseSession;
  /** Since when its window has all that it asked for; null while it waits for something. */
  restsSince: number | null;
  /** For rows, at least once. */
  isAsked: boolean;
}

/** A window that has just opened a database asks for its first rows at once. */
const FIRST_PAGE_MS = 1_000;

export function createDatabasePreviewService(hosts: DatabaseHosts): DatabasePreviewService {
  const { maxSessions, maxSessionsPerOwner, openMs, queryMs } = DATABASE_BUDGET;
  /** The oldest first; those that are closing leave when their host has exited. */
  const entries = new Map<string, Entry>();
  let rested = Promise.withResolvers<void>();

  async function open(
    owner: number,
    { version, id, rootPath, path }: Unchecked<DatabaseOpenRequest>,
    authorize: Authorize,
  ): Promise<DatabaseInfo> {
    const key = keyOf(owner, id);
    assertRequest(version, rootPath);
    if (entries.has(key)) throw databaseError('invalid-request');
    const session = createDatabaseSession(hosts);
    const entry: Entry = { owner, root: rootPath, session, restsSince: null, isAsked: false };
    entries.set(key, entry);
    void session.gone.then(() => entries.delete(key));
    try {
      const root = await authorize();
      entry.root = root;
      await waitAtMost(makeRoom(entry), openMs, 'Too many databases are being read.', 'timeout');
      session.start();
      const info = await session.ask<DatabaseInfo>({ method: 'open', rootPath: root, path }, openMs);
      await authorize();
      session.assertOpen();
      setTimeout(() => !entry.isAsked && rest(entry), FIRST_PAGE_MS);
      return info;
    } catch (error) {
      await session.close();
      throw error;
    }
  }

  /**
   * Whoever looks at one more database than can be open sees it all the same: the one that has rested longest is closed,
   * and opened again when its window asks for more.
   */
  async function makeRoom(entry: Entry): Promise<void> {
    while (!entry.session.isClosing) {
      const all = [...entries.values()];
      const before = all.slice(0, all.indexOf(entry));
      if (hasRoom(before, entry.owner)) return;
      const others = before.filter(({ session }) => !session.isClosing);
      const own = others.filter(({ owner }) => owner === entry.owner);
      const [longest] = (own.length < maxSessionsPerOwner ? others : own)
        .filter(({ restsSince }) => restsSince !== null)
        .toSorted((one, other) => one.restsSince! - other.restsSince!);
      if (!hasRoom(others, entry.owner)) longest?.session.expire();
      await Promise.race([rested.promise, ...[entry, ...before].map(({ session }) => session.gone)]);
    }
  }

  function rest(entry: Entry): void {
    entry.restsSince ??= performance.now();
    rested.resolve();
    rested = Promise.withResolvers();
  }

  function hasRoom(others: readonly Entry[], owner: number): boolean {
    const own = others.filter((other) => other.owner === owner);
    return others.length < maxSessions && own.length < maxSessionsPerOwner;
  }

  async function page(
    owner: number,
    { version, id, rootPath, objectId, columnOffset, cursor }: Unchecked<DatabaseReadRequest>,
    authorize: Authorize,
  ): Promise<DatabasePage> {
    const entry = entries.get(keyOf(owner, id));
    assertRequest(version, rootPath);
    if (!entry) throw databaseError('session-expired');
    const { session } = entry;
    entry.restsSince = null;
    entry.isAsked = true;
    try {
      if ((await authorize()) !== entry.root) throw databaseError('permission-denied');
      const question = { method: 'page', objectId, columnOffset, cursor } as const;
      const answer = await session.ask<DatabasePage>(question, queryMs);
      await authorize();
      session.assertOpen();
      rest(entry);
      return answer;
    } catch (error) {
      await session.close();
      throw error;
    }
  }

  async function closeThose(isMeant: (entry: Entry) => boolean): Promise<void> {
    await Promise.all([...entries.values()].filter(isMeant).map(({ session }) => session.close()));
  }

  return Object.freeze({
    open,
    page,
    close: async (owner: number, id: unknown) => entries.get(keyOf(owner, id))?.session.close(),
    closeRoot: (owner: number, root: string) =>
      closeThose((entry) => entry.owner === owner && entry.root === root),
    closeOwner: (owner: number) => closeThose((entry) => entry.owner === owner),
    closeAll: () => closeThose(() => true),
    sessionCount: () => entries.size,
  });
}

/** Two windows may choose the same id. */
function keyOf(owner: number, id: unknown): string {
  if (typeof id !== 'string' || !/^[A-Za-z0-9-]{1,100}$/.test(id)) throw databaseError('invalid-request');
  return `${owner}:${id}`;
}

function assertRequest(version: unknown, rootPath: unknown): void {
  if (version !== DATABASE_PREVIEW_VERSION || typeof rootPath !== 'string') {
    throw databaseError('invalid-request');
  }
}
