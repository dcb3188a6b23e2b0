import { randomUUID } from 'node:crypto';
import {
  boundedInteger,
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

export interface DatabaseHost {
  /** Serves one message at a time; null where nothing is answered. */
  receive(message: DatabaseHostMessage): Promise<DatabaseHostAnswer | null>;
}

/** Beside a program that writes all the time, a moment of quiet is looked for as long as that. */
const LOOK_FOR_QUIET_MS = 2_000;

/**
 * Serves one database for one session: it is opened once, and then read page by page. The engines read without locks,
 * which would stop whoever owns the file. So an answer is only given when the file has stayed as it was meanwhile; else
 * it is opened again, unless the page has to go on where another one ended.
 */
export function createDatabaseHost(exit: () => void): DatabaseHost {
  let database: OpenDatabase | null = null;
  /** As the session knows them; their ids are places in this list. */
  let objects: readonly DatabaseObject[] = [];
  let cursor: string | null = null;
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
    if (method === 'page' && database) return message.cursor ? readOn(database, message) : readFirst(message);
    throw databaseError('invalid-request');
  }

  function readOn(open: OpenDatabase, message: DatabaseHostMessage): Promise<DatabaseHostPage> {
    if (message.cursor !== cursor) throw databaseError('invalid-request');
    return readPage(open, async () => ({}));
  }

  async function readFirst({ objectId, columnOffset }: DatabaseHostMessage): Promise<DatabaseHostPage> {
    const offset = boundedInteger(columnOffset, DATABASE_BUDGET.maxColumns);
    const wanted = objects.find(({ id }) => id === String(objectId));
    return untilUnchanged(async (hasChanged) => {
      if (hasChanged) await reopen();
      const { source, adapter } = database!;
      await verifyDatabaseSource(source);
      const object = adapter.objects.find(({ name, readable }) => readable && name === wanted?.name);
      if (!object) throw databaseError('unsupported-object');
      return readPage(database!, () => adapter.select(object.id, offset));
    });
  }

  async function reopen(): Promise<void> {
    const { source, adapter } = database!;
    database = await openDatabase(source.rootPath, source.relativePath);
    adapter.close();
  }

  async function readPage(
    { source, adapter, snapshotEpoch }: OpenDatabase,
    select: () => Promise<Partial<DatabaseSelection>>,
  ): Promise<DatabaseHostPage> {
    cursor = null;
    const page = await explainFailure(source, async () => ({
      ...(await select()),
      ...(await adapter.next()),
    }));
    await assertUnchanged(source);
    cursor = page.hasMore ? randomUUID() : null;
    return { ...page, cursor, snapshotEpoch };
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

async function openDatabase(rootPath: unknown, path: unknown): Promise<OpenDatabase> {
  const source = await inspectDatabaseSource(rootPath, path);
  const { open } = DATABASE_ENGINE_ADAPTERS[source.format.engine];
  const adapter = await explainFailure(source, () => open(source));
  try {
    await assertUnchanged(source);
  } catch (error) {
    adapter.close();
    throw error;
  }
  return { source, adapter, snapshotEpoch: randomUUID() };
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
