import { codeOf } from '#shared/coded-error.ts';
import { databaseError } from '#shared/previews/databases/database-contract.ts';
import type { DatabaseInfo, DatabasePage } from '#shared/previews/databases/database-records.ts';
import type { DatabasePreviewPort, DatabasePreviewSession } from '../../core/preview-services.ts';
import { acquireEditorHostLease } from '../../documents/tasks/editor-host-leases.ts';
import type { EditorTaskOwner } from '../../documents/tasks/editor-task-scheduler.ts';

export interface DatabaseReadRequest {
  /** Ids count only within one opening of the file. */
  readonly objectName: string;
  readonly columnOffset?: number;
  /** Goes on where a page ended, as long as the file is still open as it was then. */
  readonly cursor?: string | null;
  readonly snapshotEpoch?: string;
}

export interface DatabaseReadResult {
  /** Of the opening that the page comes from. */
  readonly info: DatabaseInfo;
  readonly page: DatabasePage;
  /** False when the object had to be read from its beginning again. */
  readonly continued: boolean;
}

/** Reads a database for one viewer, whether its file is still open or not. After a failure it can be used on. */
export interface DatabasePreviewReader {
  open(): Promise<DatabaseInfo>;
  /** One at a time. */
  read(request: DatabaseReadRequest): Promise<DatabaseReadResult>;
  close(): Promise<void>;
}

interface Opening {
  readonly session: DatabasePreviewSession;
  readonly info: DatabaseInfo;
}
interface Connection {
  readonly lease: { close(): Promise<void> };
  readonly ready: Promise<Opening>;
  expiresAt: number;
  /** Names the state of the file that the last answer came from. */
  epoch: string | null;
}

/** The file has to be opened again, and then it can be read. */
const REOPENING: readonly string[] = ['session-expired', 'stale-input'];

/**
 * The main process lets a file go after a while. The reader lets it sleep then, and opens it again for the next read.
 * Without a port or an owner nothing can be opened.
 *
 *     asleep ──read──> connected ──time is up, failure──> asleep ──close──> closed
 */
export function createDatabasePreviewReader(
  port: DatabasePreviewPort | null,
  path: string,
  owner: EditorTaskOwner | null,
  signal: AbortSignal,
): DatabasePreviewReader {
  let current: Connection | null = null;
  /** One that is being closed. When that fails it stays, and no other is opened beside it. */
  let retiring: Connection['lease'] | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isClosed = false;
  let isReading = false;

  const onAbort = (): void => void close().catch(() => {}); // the lease is known to the document, which closes it too
  signal.addEventListener('abort', onAbort, { once: true });

  function assertActive(): void {
    signal.throwIfAborted();
    if (isClosed) throw new DOMException('Database reader closed', 'AbortError');
  }

  async function sleep(): Promise<void> {
    clearTimeout(timer);
    if (current) retiring = current.lease;
    current = null;
    const lease = retiring;
    await lease?.close();
    if (retiring === lease) retiring = null;
  }

  function sleepAt(connection: Connection, expiresAt: number): void {
    clearTimeout(timer);
    connection.expiresAt = expiresAt;
    timer = setTimeout(
      () => {
        if (connection === current) sleep().catch(() => {}); // the next read tries again
      },
      Math.max(0, expiresAt - Date.now()),
    );
  }

  async function connect(): Promise<Opening & { readonly connection: Connection }> {
    assertActive();
    if ((current && current.expiresAt <= Date.now()) || retiring) await sleep();
    assertActive();
    const connection = (current ??= openConnection());
    const opening = await connection.ready;
    assertActive();
    assertCurrent(connection);
    return { ...opening, connection };
  }

  function openConnection(): Connection {
    if (!port || !owner) throw databaseError('capability-unavailable');
    const lease = acquireEditorHostLease(
      owner,
      async (leaseSignal) => {
        const session = await port.open(path, leaseSignal);
        return { value: session, release: () => session.close() };
      },
      signal,
    );
    async function getReady(): Promise<Opening> {
      const session = await lease.ready;
      const info = await session.ready;
      connection.epoch = info.snapshotEpoch;
      if (connection === current) sleepAt(connection, info.expiresAt);
      return { session, info };
    }
    const connection: Connection = { lease, ready: getReady(), expiresAt: Infinity, epoch: null };
    return connection;
  }

  function assertCurrent(connection: Connection): void {
    if (connection !== current) throw new DOMException('Database connection retired', 'AbortError');
  }

  async function open(): Promise<DatabaseInfo> {
    try {
      return (await connect()).info;
    } catch (error) {
      await sleep();
      throw error;
    }
  }

  async function read(request: DatabaseReadRequest): Promise<DatabaseReadResult> {
    assertActive();
    if (isReading) throw databaseError('busy');
    isReading = true;
    try {
      return await readOnce(request).catch(async (error: unknown) => {
        if (!REOPENING.includes(codeOf(error) ?? '')) throw error;
        return readOnce(request);
      });
    } finally {
      isReading = false;
    }
  }

  async function readOnce(request: DatabaseReadRequest): Promise<DatabaseReadResult> {
    try {
      const { session, info, connection } = await connect();
      clearTimeout(timer); // the main process has its own limit for a query
      const object = info.objects.find(({ name, readable }) => readable && name === request.objectName);
      if (!object) throw databaseError('unsupported-object');
      const { cursor, columnOffset = 0, snapshotEpoch } = request;
      const continued = Boolean(cursor) && snapshotEpoch === connection.epoch;
      const page = await session.readPage(
        continued ? { cursor: cursor! } : { objectId: object.id, columnOffset },
        signal,
      );
      assertActive();
      assertCurrent(connection);
      connection.epoch = page.snapshotEpoch;
      sleepAt(connection, page.expiresAt);
      return { info, page, continued };
    } catch (error) {
      await sleep();
      assertActive();
      throw error;
    }
  }

  async function close(): Promise<void> {
    isClosed = true;
    signal.removeEventListener('abort', onAbort);
    await sleep();
  }

  return Object.freeze({ open, read, close });
}
