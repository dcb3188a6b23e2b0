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
}

export interface DatabaseHost {
  /** Serves one message at a time; null where nothing is answered. */
  receive(message: DatabaseHostMessage): Promise<DatabaseHostAnswer | null>;
}

/** Beside a program that writes every few milliseconds, the file may change while it is being opened. */
const OPEN_ATTEMPTS = 5;

/**
 * Serves one database for one session: it is opened once, and then read page by page. An answer is only given when the
 * file has stayed as it was: the engines read without the locks that would tell them.
 */
export function createDatabaseHost(exit: () => void): DatabaseHost {
  const snapshotEpoch = randomUUID();
  let database: OpenDatabase | null = null;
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
    if (message.version !== DATABASE_PREVIEW_VERSION) throw databaseError('invalid-request');
    if (message.method === 'open' && !database) {
      database = await openDatabase(message);
      return describe(database);
    }
    if (message.method === 'page' && database) {
      const { adapter, source } = database;
      await verifyDatabaseSource(source);
      const page = await explainFailure(source, () => readPage(adapter, message));
      await assertUnchanged(source);
      return page;
    }
    throw databaseError('invalid-request');
  }

  function describe({ adapter }: OpenDatabase): DatabaseHostInfo {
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

  async function readPage(adapter: DatabaseAdapter, message: DatabaseHostMessage): Promise<DatabaseHostPage> {
    const isContinued = Boolean(message.cursor);
    if (isContinued && message.cursor !== cursor) throw databaseError('invalid-request');
    cursor = null;
    const selection = isContinued
      ? {}
      : await adapter.select(
          String(message.objectId),
          boundedInteger(message.columnOffset, DATABASE_BUDGET.maxColumns),
        );
    const page = await adapter.next();
    cursor = page.hasMore ? randomUUID() : null;
    return { ...selection, ...page, cursor, snapshotEpoch };
  }

  return Object.freeze({ receive });
}

async function openDatabase({ rootPath, path }: DatabaseHostMessage): Promise<OpenDatabase> {
  for (let attempt = 1; ; attempt += 1) {
    let adapter: DatabaseAdapter | null = null;
    try {
      const source = await inspectDatabaseSource(rootPath, path);
      const { open } = DATABASE_ENGINE_ADAPTERS[source.format.engine];
      adapter = await explainFailure(source, () => open(source));
      await assertUnchanged(source);
      return { source, adapter };
    } catch (error) {
      adapter?.close();
      const { code } = publicDatabaseFailure(error);
      if (code !== 'stale-input' || attempt === OPEN_ATTEMPTS) throw error;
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
