import { DATABASE_BUDGET, databaseError } from '#shared/previews/databases/database-contract.ts';
import type {
  DatabaseCell,
  DatabaseColumn,
  DatabaseObject,
  DatabaseObjectUnavailableReason,
  DatabaseSelection,
} from '#shared/previews/databases/database-records.ts';

export type DatabaseEngine = 'sqlite' | 'duckdb';

/** An open file, in the terms of none of the engines. It reads one object at a time, from the first row on. */
export interface DatabaseAdapter {
  readonly engine: DatabaseEngine;
  /** Of the engine. */
  readonly version: string;
  /** By their place in the list. */
  readonly objects: readonly DatabaseObject[];
  /** Ends what was selected before. Both offsets are 0 unless given. */
  select(objectId: string, columnOffset?: number, rowOffset?: number): Promise<DatabaseSelection>;
  next(): Promise<DatabaseRows>;
  close(): void;
}

export interface DatabaseRows {
  /** A cell for each visible column. */
  readonly rows: readonly (readonly DatabaseCell[])[];
  readonly hasMore: boolean;
}

/** The only way in which a name from a database gets into a statement. */
export function quoteIdentifier(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}

/** Those that one page shows, from the offset on. */
export function selectVisibleColumns(
  columns: readonly DatabaseColumn[],
  columnOffset: number,
): readonly DatabaseColumn[] {
  const visible = columns.slice(columnOffset, columnOffset + DATABASE_BUDGET.pageColumns);
  if (visible.length === 0 && columns.length > 0) throw databaseError('invalid-request');
  return visible;
}

/** An object without a hindrance can be read. */
export function describeObject(
  index: number,
  name: string,
  kind: string,
  unavailableReason: DatabaseObjectUnavailableReason | null,
): DatabaseObject {
  const object = { id: String(index), name, kind, readable: unavailableReason === null };
  return unavailableReason ? { ...object, unavailableReason } : object;
}
