/*
 * Opens a DuckDB file read-only and hands out its tables and views one page at a time. The
 * connection's settings are locked and a read-only transaction is begun before anything is listed,
 * so objects, columns and rows all come from one state of the data. A selection leaves a row
 * stream and the kinds of its columns in shared state, and later page requests draw on that stream
 * where the last one stopped. Values are shortened inside the SQL, so a long text does not have to
 * cross over whole.
 */
import { closeSync, openSync } from 'node:fs';
import type { DuckDBConnection, DuckDBResult, DuckDBValue } from '@duckdb/node-api';
import { DATABASE_BUDGET, databaseError } from '#shared/previews/databases/database-contract.ts';
import type {
  DatabaseCell,
  DatabaseColumn,
  DatabaseObject,
  DatabaseSelection,
} from '#shared/previews/databases/database-records.ts';
import {
  describeObject,
  quoteIdentifier,
  selectVisibleColumns,
  type DatabaseAdapter,
  type DatabaseRows,
} from './database-adapter.ts';

type Row = readonly DuckDBValue[];
type CellKind = 'blob' | 'complex' | 'scalar';

/** In this order: once files are out of reach, the engine also refuses to change where it puts temporary ones. */
const SETTINGS = {
  temp_directory: '',
  max_temp_directory_size: '0B',
  access_mode: 'READ_ONLY',
  enable_external_access: 'false',
  autoinstall_known_extensions: 'false',
  autoload_known_extensions: 'false',
  allow_community_extensions: 'false',
  allow_unsigned_extensions: 'false',
  memory_limit: '128MB',
  threads: '1',
};
/**
 * Spelled as information_schema spells table_type. An object of another kind is still listed, but
 * with a reason for being unavailable, and select then refuses it.
 */
const READABLE_KINDS = ['BASE TABLE', 'VIEW'];
/** A list of them is none. */
const SCALAR_TYPE =
  /^(BOOLEAN|U?(TINY|SMALL|BIG|HUGE)INT|U?INTEGER|FLOAT|DOUBLE|DECIMAL|VARCHAR|DATE|TIME|TIMESTAMP|INTERVAL|UUID)[^[\]]*$/;

export async function openDuckdb({ filename }: { readonly filename: string }): Promise<DatabaseAdapter> {
  const { DuckDBInstance } = await import('@duckdb/node-api');
  // The settings go in at creation because the access mode cannot be changed once the database is
  // open.
  const instance = await DuckDBInstance.create(filename, SETTINGS);
  // Declared outside the try so that the catch can close it, or skip it when connecting itself has
  // failed.
  let connection: DuckDBConnection | null = null;
  try {
    // The engine keeps programs that want to write out of the file for as long as it has it open. On Linux and macOS,
    // closing any handle of a file ends all locks of the process on it. The host sees when the file changes.
    closeSync(openSync(filename, 'r'));
    connection = await instance.connect();
    // From here on no statement can change the settings, not even to unlock them again, so this
    // has to follow all configuration.
    await connection.run('set lock_configuration = true');
    // It stays open as long as the connection does, which gives the listing and all later pages
    // the same snapshot.
    await connection.run('begin transaction read only');
    // Without the await, a failure while listing would pass by the catch and leave connection and
    // file open.
    return await createAdapter(connection, () => instance.closeSync());
  } catch (error) {
    connection?.closeSync();
    instance.closeSync();
    throw error;
  }
}

async function createAdapter(connection: DuckDBConnection, closeFile: () => void): Promise<DatabaseAdapter> {
  const listed = await listObjects(connection);
  // The default row keeps the destructuring from throwing should no row come back.
  const [[version] = []] = await ask(connection, 'select version()');
  // Null until a selection has succeeded. Successive calls of next share the position inside the
  // stream.
  let reading: { readonly rows: RowStream; readonly kinds: readonly CellKind[] } | null = null;

  async function select(objectId: string, columnOffset = 0, rowOffset = 0): Promise<DatabaseSelection> {
    // Stops what the previous selection may still be running on this one connection.
    connection.interrupt();
    // Cleared before the first check, so that after a failed selection next reports an invalid
    // request instead of going on with the old object.
    reading = null;
    // The names that end up in the SQL come from the database's own listing; the caller supplies
    // just an id.
    const found = listed.find(({ object }) => object.id === objectId && object.readable);
    if (!found) throw databaseError('unsupported-object');
    const columns = await listColumns(connection, found.place);
    const visibleColumns = selectVisibleColumns(columns, columnOffset);
    // Same order and length as visibleColumns: describeRows and readCells both find a column's
    // kind by its index.
    const kinds = visibleColumns.map(({ type }) => classify(type));
    // A stream, so that rows are fetched as pages ask for them and a large table is not read into
    // memory at once.
    const result = await connection.stream(
      `${describeRows(found.place, visibleColumns, kinds)} offset ${rowOffset}`,
    );
    reading = { rows: createRowStream(result), kinds };
    return { columns, visibleColumns };
  }

  // A full page reports more without looking ahead. If a page held 100 rows and the table exactly
  // 100, the first call would return all of them with hasMore true, and the second an empty page
  // with hasMore false.
  async function next(): Promise<DatabaseRows> {
    if (!reading) throw databaseError('invalid-request');
    const { kinds } = reading;
    const rows: (readonly DatabaseCell[])[] = [];
    while (rows.length < DATABASE_BUDGET.pageRows) {
      const row = await reading.rows.next();
      if (!row) return { rows, hasMore: false };
      rows.push(readCells(row, kinds));
    }
    return { rows, hasMore: true };
  }

  function close(): void {
    connection.interrupt();
    connection.closeSync();
    closeFile();
  }

  const objects = listed.map(({ object }) => object);
  return Object.freeze({ engine: 'duckdb', version: String(version), objects, select, next, close });
}

interface RowStream {
  /** Null behind the last one. */
  next(): Promise<Row | null>;
}

/** The engine gives rows in chunks of its own size; what a page leaves is there for the next one. */
function createRowStream(result: DuckDBResult): RowStream {
  let rows: readonly Row[] = [];
  let position = 0;
  return {
    async next() {
      // Also true on the first call, when both are 0. A missing or empty chunk leaves rows empty,
      // so the lookup below yields null. If a chunk brought 3 rows and a page took 2, position
      // would stay at 2 and the next page would begin with the third.
      if (position === rows.length) {
        rows = (await result.fetchChunk())?.getRows() ?? [];
        position = 0;
      }
      return rows[position++] ?? null;
    },
  };
}

async function ask(
  connection: DuckDBConnection,
  statement: string,
  ...values: readonly string[]
): Promise<readonly Row[]> {
  // Reads the whole result into memory, so it suits statements with a small or limited result. The
  // values are bound to $1, $2 and so on.
  return (await connection.runAndReadAll(statement, [...values])).getRows();
}

/** In its database. */
interface ObjectPlace {
  readonly schema: string;
  readonly name: string;
}

async function listObjects(
  connection: DuckDBConnection,
): Promise<readonly { readonly object: DatabaseObject; readonly place: ObjectPlace }[]> {
  const { maxColumns, maxObjects } = DATABASE_BUDGET;
  const listed = await ask(
    connection,
    `select table_schema, table_name, table_type, (
       select count(*) from information_schema.columns as c
       where c.table_catalog = t.table_catalog and c.table_schema = t.table_schema and c.table_name = t.table_name
     )
     from information_schema.tables as t where table_catalog = current_database()
     order by table_schema, table_name limit ${maxObjects + 1}`,
  );
  // The statement asks for one row more than allowed, which tells a full list from one that is too
  // long. Too many objects fail as a whole rather than showing a list with gaps.
  if (listed.length > maxObjects) throw databaseError('budget-exceeded');
  return listed.map(([schema, name, kind, width], index) => {
    // Kept apart from the joined name, which cannot be split again: schema "a" with table "b.c"
    // and schema "a.b" with table "c" both read "a.b.c".
    const place = { schema: String(schema), name: String(name) };
    const unavailableReason = !READABLE_KINDS.includes(String(kind))
      ? 'unsupported-object-kind'
      : Number(width) > maxColumns
        ? 'too-many-columns'
        : null;
    const object = describeObject(index, `${place.schema}.${place.name}`, String(kind), unavailableReason);
    return { object, place };
  });
}

async function listColumns(
  connection: DuckDBConnection,
  { schema, name }: ObjectPlace,
): Promise<readonly DatabaseColumn[]> {
  const { maxColumns } = DATABASE_BUDGET;
  const listed = await ask(
    connection,
    `select column_name, data_type from information_schema.columns
     where table_catalog = current_database() and table_schema = $1 and table_name = $2
     order by ordinal_position limit ${maxColumns + 1}`,
    schema,
    name,
  );
  // No columns at all counts as a failure too, since a select needs at least one value.
  if (listed.length === 0 || listed.length > maxColumns) throw databaseError('budget-exceeded');
  return listed.map(([column, type], index) => ({
    id: String(index),
    name: String(column),
    type: String(type),
    primaryKey: false,
  }));
}

/**
 * "DECIMAL(18,3)" is scalar, while "INTEGER[]" is complex because of its brackets, and "STRUCT(a
 * INTEGER)" because it does not begin with a scalar name.
 */
function classify(type: string): CellKind {
  if (type === 'BLOB') return 'blob';
  return SCALAR_TYPE.test(type) ? 'scalar' : 'complex';
}

/** Three values for each column: whether there is none, what is shown of it, and how many bytes it has. */
function describeRows(
  { schema, name }: ObjectPlace,
  columns: readonly DatabaseColumn[],
  kinds: readonly CellKind[],
): string {
  const most = DATABASE_BUDGET.cellCharacters + 1; // the last one tells that there are more
  const values = columns.map((described, index) => {
    const column = quoteIdentifier(described.name);
    const text = kinds[index] === 'scalar' ? `left(cast(${column} as varchar), ${most})` : 'null';
    const bytes = kinds[index] === 'blob' ? `octet_length(${column})` : '0';
    // Whether the value is null is asked separately, because the text is null for blobs and
    // complex values that do exist.
    return `${column} is null, ${text}, ${bytes}`;
  });
  return `select ${values.join()} from ${quoteIdentifier(schema)}.${quoteIdentifier(name)}`;
}

function readCells(row: Row, kinds: readonly CellKind[]): readonly DatabaseCell[] {
  return kinds.map((kind, column) => {
    // Column 2 starts at value 6; the destructuring takes three values and ignores those of later
    // columns.
    const [isNull, value, bytes] = row.slice(column * 3);
    if (isNull) return { kind: 'null', text: '', truncated: false };
    if (kind === 'blob') return { kind, text: '', truncated: false, bytes: Number(bytes) };
    const letters = Array.from(String(value ?? '')); // the engine counts them like this
    const { cellCharacters } = DATABASE_BUDGET;
    // A complex value arrives without text, so it is marked as cut. With a budget of 100, a longer
    // scalar arrives with 101 characters, of which 100 are shown.
    const truncated = kind === 'complex' || letters.length > cellCharacters;
    return { kind, text: letters.slice(0, cellCharacters).join(''), truncated };
  });
}
