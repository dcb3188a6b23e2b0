import { randomUUID } from 'node:crypto';
import {
  DATABASE_BUDGET,
  DATABASE_PREVIEW_VERSION,
  databaseError,
  publicDatabaseFailure,
} from '#shared/previews/databases/database-contract.ts';
import type {
  DatabaseHostAnswer,
  DatabaseHostInfo,
  DatabaseHostMessage,
  DatabaseHostPage,
  DatabaseObject,
  DatabaseSelection,
} from '#shared/previews/databases/database-records.ts';
import type { DatabaseAdapter } from './database-adapter.ts';
import { DATABASE_ENGINE_ADAPTERS } from './database-engines.ts';
import {
  assertUnchanged,
  inspectDatabaseSource,
  verifyDatabaseSource,
  type DatabaseSource,
} from './database-source.ts';

interface OpenDatabase {
  readonly source: DatabaseSource;
  readonly adapter: DatabaseAdapter;
  /** Names this state of the file. */
  readonly snapshotEpoch: string;
}

interface PageStart {
  readonly objectName: string | null;
  readonly columnOffset: number;
  readonly rowOffset: number;
}

export interface DatabaseHost {
  /** Serves one message at a time; null where nothing is answered. */
  receive(message: DatabaseHostMessage): Promise<DatabaseHostAnswer | null>;
}

/** Beside a program that writes all the time, a moment of quiet is looked for as long as that. */
const LOOK_FOR_QUIET_MS = 2_000;

/**
 * Serves one database for one session: it is opened once, and then read page by page. The engines read without locks,
 * which would stop whoever owns the file. So an answer is only given when the file has stayed as it was meanwhile; else
 * it is opened again, and read from the same place.
 */
export function createDatabaseHost(exit: () => void): DatabaseHost {
  let database: OpenDatabase | null = null;
  /** As the session knows them; their ids are places in this list. */
  let objects: readonly DatabaseObject[] = [];
  let cursor: string | null = null;
  /** What the cursor stands for. */
  let next: PageStart = { objectName: null, columnOffset: 0, rowOffset: 0 };
  let isBusy = false;

  async function receive(message: DatabaseHostMessage): Promise<DatabaseHostAnswer | null> {
    const { id, version, method } = message;
    if (isBusy) return { id, error: { code: 'busy' } };
    if (version === DATABASE_PREVIEW_VERSION && method === 'close') {
      try {
        database?.adapter.close();
      } finally {
        exit();
      }
      return null;
    }
    isBusy = true;
    try {
      const result = await serve(message);
      const bytes = Buffer.byteLength(JSON.stringify(result));
      if (bytes > DATABASE_BUDGET.maxMessageBytes) throw databaseError('budget-exceeded');
      return { id, result };
    } catch (error) {
      return { id, error: publicDatabaseFailure(error) };
    } finally {
      isBusy = false;
    }
  }

  async function serve(message: DatabaseHostMessage): Promise<DatabaseHostInfo | DatabaseHostPage> {
    const { version, method, rootPath, path } = message;
    if (version !== DATABASE_PREVIEW_VERSION) throw databaseError('invalid-request');
    if (method === 'open' && !database) {
      database = await untilUnchanged(() => openDatabase(rootPath, path));
      ({ objects } = database.adapter);
      return describe(database);
    }
    if (method === 'page' && database) return readPage(message);
    throw databaseError('invalid-request');
  }

  async function readPage(message: DatabaseHostMessage): Promise<DatabaseHostPage> {
    const isContinued = Boolean(message.cursor);
    if (isContinued && message.cursor !== cursor) throw databaseError('invalid-request');
    const from = isContinued ? next : findStart(message);
    cursor = null;
    return untilUnchanged(async (hasChanged) => {
      if (hasChanged) await reopen();
      const { source, adapter, snapshotEpoch } = database!;
      await verifyDatabaseSource(source);
      const page = await explainFailure(source, async () => ({
        ...((hasChanged || !isContinued) && (await selectRows(adapter, from))),
        ...(await adapter.next()),
      }));
      await assertUnchanged(source);
      next = { ...from, rowOffset: from.rowOffset + page.rows.length };
      cursor = page.hasMore ? randomUUID() : null;
      return { ...page, cursor, snapshotEpoch };
    });
  }

  function findStart({ objectId, columnOffset }: DatabaseHostMessage): PageStart {
    const objectName = objects.find(({ id }) => id === String(objectId))?.name ?? null;
    return { objectName, columnOffset: readColumnOffset(columnOffset), rowOffset: 0 };
  }

  async function reopen(): Promise<void> {
    const { source, adapter } = database!;
    database = await openDatabase(source.rootPath, source.relativePath);
    adapter.close();
  }

  return Object.freeze({ receive });
}

function describe({ adapter, snapshotEpoch }: OpenDatabase): DatabaseHostInfo {
  const { adapterVersion, binding, dataModel, consistency, capabilities } =
    DATABASE_ENGINE_ADAPTERS[adapter.engine];
  return {
    engine: adapter.engine,
    engineVersion: adapter.version,
    objects: adapter.objects,
    adapterVersion,
    binding,
    dataModel,
    consistency,
    capabilities,
    snapshotEpoch,
    pageRows: DATABASE_BUDGET.pageRows,
    pageColumns: DATABASE_BUDGET.pageColumns,
  };
}

function readColumnOffset(value: unknown = 0): number {
  const offset = Number.isSafeInteger(value) ? (value as number) : -1;
  if (offset < 0 || offset > DATABASE_BUDGET.maxColumns) throw databaseError('invalid-request');
  return offset;
}

async function openDatabase(rootPath: unknown, path: unknown): Promise<OpenDatabase> {
  const source = await inspectDatabaseSource(rootPath, path);
  const { open } = DATABASE_ENGINE_ADAPTERS[source.engine];
  const adapter = await explainFailure(source, () => open(source));
  try {
    await assertUnchanged(source);
  } catch (error) {
    adapter.close();
    throw error;
  }
  return { source, adapter, snapshotEpoch: randomUUID() };
}

async function selectRows(
  adapter: DatabaseAdapter,
  { objectName, columnOffset, rowOffset }: PageStart,
): Promise<DatabaseSelection> {
  const object = adapter.objects.find(({ name, readable }) => readable && name === objectName);
  if (!object) throw databaseError('unsupported-object');
  return adapter.select(object.id, columnOffset, rowOffset);
}

/** Tries again whenever the file has changed meanwhile. */
async function untilUnchanged<Result>(work: (hasChanged: boolean) => Promise<Result>): Promise<Result> {
  const end = performance.now() + LOOK_FOR_QUIET_MS;
  for (let hasChanged = false; ; hasChanged = true) {
    try {
      return await work(hasChanged);
    } catch (error) {
      if (publicDatabaseFailure(error).code !== 'stale-input' || performance.now() > end) throw error;
    }
  }
}

/** A file that has changed meanwhile explains every failure: it looks damaged, and is not. */
async function explainFailure<Result>(source: DatabaseSource, read: () => Promise<Result>): Promise<Result> {
  try {
    return await read();
  } catch (error) {
    await assertUnchanged(source);
    throw databaseError(publicDatabaseFailure(error, source.filename).code);
  }
}
