/*
 * Opens an SQLite file read-only and pages through its ordinary tables. A selection first looks up
 * the columns, then installs an authorizer that confines the connection to the chosen table, and
 * then starts an iterator from which the pages are drawn. Iterator and authorizer are state shared
 * between calls, and both must be gone before the next lookup of columns, which the authorizer
 * would deny.
 */
import { constants, DatabaseSync, type SQLOutputValue, type StatementSync } from 'node:sqlite';
import { pathToFileURL } from 'node:url';
import { DATABASE_BUDGET, databaseError } from '#shared/previews/databases/database-contract.ts';
import type {
  DatabaseCell,
  DatabaseColumn,
  DatabaseObject,
  DatabaseObjectUnavailableReason,
  DatabaseSelection,
} from '#shared/previews/databases/database-records.ts';
import {
  describeObject,
  quoteIdentifier,
  selectVisibleColumns,
  type DatabaseAdapter,
  type DatabaseRows,
} from './database-adapter.ts';

type Row = readonly SQLOutputValue[];

/** What the statement over a table may do besides reading this table. */
const ALLOWED_FUNCTIONS: readonly unknown[] = ['typeof', 'substr', 'length'];
/**
 * A negative cache_size counts KiB, so this is 8 MiB. With mmap_size at 0 the file is read by
 * ordinary reads instead of being mapped into memory.
 */
const SETTINGS = `
  pragma trusted_schema = off;
  pragma query_only = on;
  pragma mmap_size = 0;
  pragma cache_size = -8192;
  pragma temp_store = memory;
`;

/** Reads tables only: a view could read any other one. */
export async function openSqlite({ filename }: { readonly filename: string }): Promise<DatabaseAdapter> {
  // Looked up on the prototype, so that a runtime without these methods is turned down before the
  // file is opened.
  const { setAuthorizer, enableDefensive } = DatabaseSync.prototype;
  if (!setAuthorizer || !enableDefensive) throw databaseError('capability-unavailable');

  // "immutable": no lock, which would stop the program that owns the file, and no file beside it. That nobody has
  // changed the file meanwhile is what the host looks after.
  const address = pathToFileURL(filename);
  // SQLite takes its options from the query of a file URL. Setting it after the conversion keeps
  // it apart from the path, in which a character such as # has been escaped.
  address.search = '?immutable=1';
  const database = new DatabaseSync(address, { readOnly: true });
  try {
    // This and the settings come before the first query, which already reads the schema of the
    // file.
    database.enableDefensive(true);
    database.exec(SETTINGS);
    return createAdapter(database);
  } catch (error) {
    database.close();
    throw error;
  }
}

function createAdapter(database: DatabaseSync): DatabaseAdapter {
  const objects = listObjects(database);
  const [[version] = []] = ask(database, 'select sqlite_version()');
  let reading: { readonly rows: Iterator<Row>; readonly width: number } | null = null;

  // Ends the iterator first, so that its statement is no longer running when the authorizer
  // changes.
  function endSelection(): void {
    reading?.rows.return?.();
    reading = null;
    // Done even when nothing is being read, because a selection that failed in prepare leaves its
    // authorizer behind.
    database.setAuthorizer(null);
  }

  async function select(objectId: string, columnOffset = 0, rowOffset = 0): Promise<DatabaseSelection> {
    endSelection();
    const object = objects.find(({ id, readable }) => id === objectId && readable);
    if (!object) throw databaseError('unsupported-object');
    const columns = listColumns(database, object.name);
    const visibleColumns = selectVisibleColumns(columns, columnOffset);
    // Set before prepare, since SQLite consults the authorizer while it compiles a statement.
    database.setAuthorizer(allowReadingOf(object.name));
    // SQLite accepts an offset only after a limit, and -1 stands for no limit.
    const statement = prepare(
      database,
      `${describeRows(object.name, visibleColumns)} limit -1 offset ${rowOffset}`,
    );
    reading = {
      rows: statement.iterate() as Iterator<unknown> as Iterator<Row>,
      width: visibleColumns.length,
    };
    return { columns, visibleColumns };
  }

  async function next(): Promise<DatabaseRows> {
    if (!reading) throw databaseError('invalid-request');
    const rows: (readonly DatabaseCell[])[] = [];
    while (rows.length < DATABASE_BUDGET.pageRows) {
      const { done, value } = reading.rows.next();
      if (done) return { rows, hasMore: false };
      rows.push(readCells(value, reading.width));
    }
    return { rows, hasMore: true };
  }

  function close(): void {
    endSelection();
    database.close();
  }

  return Object.freeze({ engine: 'sqlite', version: String(version), objects, select, next, close });
}

function prepare(database: DatabaseSync, statement: string): StatementSync {
  const prepared = database.prepare(statement);
  prepared.setReturnArrays(true); // columns may have the same name
  // Integers beyond 2^53 keep all their digits. It applies to the listings as well, which is why
  // hidden is compared with 0n and other numbers are converted.
  prepared.setReadBigInts(true);
  return prepared;
}

function ask(database: DatabaseSync, statement: string, ...values: readonly string[]): readonly Row[] {
  return prepare(database, statement).all(...values) as readonly unknown[] as readonly Row[];
}

function listObjects(database: DatabaseSync): readonly DatabaseObject[] {
  const { maxObjects } = DATABASE_BUDGET;
  // In a glob the underscore stands for itself, whereas in a like pattern it would match any
  // character. The extra row shows that there are too many objects.
  const listed = ask(
    database,
    `select name, type, ncol from pragma_table_list
     where schema = 'main' and name not glob 'sqlite_*' limit ${maxObjects + 1}`,
  );
  if (listed.length > maxObjects) throw databaseError('budget-exceeded');
  return listed.map(([name, kind, width], index) => {
    const hindrance = findHindrance(database, String(name), String(kind), Number(width));
    return describeObject(index, String(name), String(kind), hindrance);
  });
}

/**
 * The kind is checked first, so views, virtual tables and shadow tables are turned away without a
 * query about their columns.
 */
function findHindrance(
  database: DatabaseSync,
  name: string,
  kind: string,
  width: number,
): DatabaseObjectUnavailableReason | null {
  if (kind !== 'table') return 'unsupported-object-kind';
  if (width > DATABASE_BUDGET.maxColumns) return 'too-many-columns';
  // table_xinfo also lists the generated and hidden columns that table_info leaves out, and marks
  // them with a value other than 0.
  const hidden = ask(database, `select 1 from pragma_table_xinfo(?, 'main') where hidden <> 0 limit 1`, name);
  return hidden.length > 0 ? 'generated-or-hidden-columns' : null;
}

function listColumns(database: DatabaseSync, table: string): readonly DatabaseColumn[] {
  const { maxColumns } = DATABASE_BUDGET;
  const listed = ask(
    database,
    `select cid, name, type, pk, hidden from pragma_table_xinfo(?, 'main') limit ${maxColumns + 1}`,
    table,
  );
  // Checks again at selection what the listing found, and fails rather than leaving columns out.
  const isReadable = listed.length <= maxColumns && listed.every(([, , , , hidden]) => hidden === 0n);
  if (!isReadable) throw databaseError('unsupported-object');
  // A column may be declared without a type, which gives an empty text and is shown as ANY. pk is
  // the place within the key, from 1, or 0 outside it: a key over two columns gives 1 and 2, and
  // both count as primary.
  return listed.map(([id, name, type, place]) => ({
    id: String(id),
    name: String(name),
    type: String(type) || 'ANY',
    primaryKey: Number(place) > 0,
  }));
}

/** A crafted file could otherwise lead the statement elsewhere. */
function allowReadingOf(table: string): Parameters<DatabaseSync['setAuthorizer']>[0] {
  const { SQLITE_DENY, SQLITE_FUNCTION, SQLITE_OK, SQLITE_READ, SQLITE_SELECT } = constants;
  return (action, first, second, schema, trigger) => {
    // The last argument names the trigger or view an access comes from, so access from within one
    // is denied. The schema is null for actions that belong to none, such as a function call.
    if (trigger !== null || (schema !== null && schema !== 'main')) return SQLITE_DENY;
    // For a read, the table is in first; for a function, the name is in second. With table "a"
    // selected, reading "b" is denied and prepare throws.
    const isAllowed =
      action === SQLITE_SELECT ||
      (action === SQLITE_READ && first === table) ||
      (action === SQLITE_FUNCTION && ALLOWED_FUNCTIONS.includes(second));
    return isAllowed ? SQLITE_OK : SQLITE_DENY;
  };
}

/** Three values for each column: what kind of value it is, what is shown of it, and how long it is. */
function describeRows(table: string, columns: readonly DatabaseColumn[]): string {
  // Numbers pass whole, as they are short, and the content of a blob is not fetched. The functions
  // used here must be among ALLOWED_FUNCTIONS. For text, length counts characters; for a blob,
  // bytes.
  const values = columns.map(({ name }) => {
    const column = quoteIdentifier(name);
    const kind = `typeof(${column})`;
    return `${kind},
      case ${kind} when 'integer' then ${column} when 'real' then ${column} when 'blob' then null
        else substr(${column}, 1, ${DATABASE_BUDGET.cellCharacters}) end,
      case when ${kind} in ('text', 'blob') then length(${column}) else 0 end`;
  });
  return `select ${values.join()} from main.${quoteIdentifier(table)}`;
}

function readCells(row: Row, width: number): readonly DatabaseCell[] {
  return Array.from({ length: width }, (_, column) => {
    const [kind, value, length] = row.slice(column * 3) as [string, SQLOutputValue, bigint];
    if (kind === 'blob') return { kind, text: '', truncated: false, bytes: Number(length) };
    // With a budget of 100, a text of 250 characters arrives as its first 100 with length 250, and
    // so counts as truncated. Null and numbers have length 0, and null becomes an empty text.
    return { kind, text: String(value ?? ''), truncated: length > DATABASE_BUDGET.cellCharacters };
  });
}
