import type { DatabaseHostInfo } from '#shared/previews/databases/database-records.ts';
import type { DatabaseAdapter, DatabaseEngine } from './database-adapter.ts';
import { openDuckdb } from './duckdb-adapter.ts';
import { openSqlite } from './sqlite-adapter.ts';

/** What the page learns of an engine, and how the engine opens a file. */
interface EngineAdapter extends Pick<
  DatabaseHostInfo,
  'adapterVersion' | 'binding' | 'capabilities' | 'consistency' | 'dataModel'
> {
  open(source: { readonly filename: string }): Promise<DatabaseAdapter>;
}

const capabilities = Object.freeze({
  metadata: true,
  browse: true,
  filter: false,
  sort: false,
  count: false,
  sql: false,
});
const common = {
  adapterVersion: 1,
  dataModel: 'relational',
  consistency: 'read-transaction',
  capabilities,
} as const;

/** By what the first bytes of a file tell. Another engine needs an adapter and its entry here, and nothing else. */
export const DATABASE_ENGINE_ADAPTERS: Readonly<Record<DatabaseEngine, EngineAdapter>> = Object.freeze({
  sqlite: { ...common, binding: 'node:sqlite', open: openSqlite },
  duckdb: { ...common, binding: '@duckdb/node-api 1.5.5-r.5', open: openDuckdb },
});
