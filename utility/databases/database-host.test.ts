/*
 * Drives the database host in this process against real SQLite and DuckDB files, which each test
 * writes into a folder of its own. The host gets the same messages that the parent process would
 * send, so path checks, engine, paging and reopening run together. Object ids come from the answer
 * to the opening message and cursors from the page before, so a file must be opened before it is
 * read, and pages follow one another. Later tests change, rename or lock the file between two
 * requests to see whether the host reopens it, waits or refuses.
 */
import { mkdirSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { DuckDBInstance } from '@duckdb/node-api';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type {
  DatabaseHostInfo,
  DatabaseHostMessage,
  DatabaseHostPage,
} from '#shared/previews/databases/database-records.ts';
import { createDatabaseHost } from './database-host.ts';

/**
 * Goes in front of an insert and yields the numbers 1 to 120, which pages of 50 rows split into
 * 50, 50 and 20.
 */
const ROWS = 'with recursive n(i) as (select 1 union all select i + 1 from n where i < 120)';

/**
 * Also plays the program that owns a file, when called on one that exists. It closes before it
 * returns, so no connection and no write-ahead log of its own is left when the host looks.
 */
function makeSqlite(file: string, statements: string): void {
  const database = new DatabaseSync(file);
  database.exec(statements);
  database.close();
}

/**
 * Statements run in their order, since later ones build on earlier ones. Both closings are
 * synchronous and come before the return: a .wal file still lying beside the database would make
 * the host wait and then refuse it.
 */
async function makeDuckdb(file: string, ...statements: readonly string[]): Promise<void> {
  const instance = await DuckDBInstance.create(file);
  const connection = await instance.connect();
  for (const statement of statements) await connection.run(statement);
  connection.closeSync();
  instance.closeSync();
}

/** A host for the files of this folder. A failure is thrown as its code. */
function openHost(rootPath: string) {
  // Only a closing message calls the exit function, and no test sends one.
  const host = createDatabaseHost(() => {});
  async function ask(message: Partial<DatabaseHostMessage>): Promise<unknown> {
    // The given fields come last, so they replace the defaults: a test names only what matters to
    // it, and an opening overrides the method.
    const answer = await host.receive({ version: 1, id: 'a', method: 'page', ...message });
    if (answer && 'error' in answer) throw answer.error.code; // oxlint-disable-line typescript/only-throw-error
    return answer?.result;
  }
  const page = (message: Partial<DatabaseHostMessage>) => ask(message) as Promise<DatabaseHostPage>;
  return {
    ask,
    page,
    open: (name: string) => ask({ method: 'open', rootPath, path: name }) as Promise<DatabaseHostInfo>,
    async read(name: string) {
      const info = (await ask({ method: 'open', rootPath, path: name })) as DatabaseHostInfo;
      // Ids are looked up in the list from the first opening, even after the file has changed.
      // That is how a test can ask for a table that has been dropped since.
      return (objectName: string, columnOffset?: number) =>
        page({ objectId: info.objects.find((object) => object.name === objectName)!.id, columnOffset });
    },
  };
}

/**
 * One string for each row. A null cell has an empty text, so it shows only as a gap between the
 * bars.
 */
const textsOf = ({ rows }: DatabaseHostPage) => rows.map((cells) => cells.map(({ text }) => text).join('|'));

test('a table of SQLite comes in pages, with every value as it is', async () => {
  const folder = makeTestFolder();
  // The characters ?, # and % mean something in a URI, so a name passed on as one without escaping
  // would lead to another file. The big integer is 2^53 + 1, which a JavaScript number would round
  // to 9007199254740992. The last two names have 256 and 257 characters, one at the limit and one
  // beyond it.
  makeSqlite(
    path.join(folder, 'a?b#c%20.db'),
    `create table plants(id integer primary key, name text, height real, photo blob, big integer, untyped);
     ${ROWS} insert into plants select i, 'plant ' || i, i / 2.0, zeroblob(i), 9007199254740993, null from n;
     insert into plants(name) values ('${'x'.repeat(256)}'), ('${'ü'.repeat(257)}')`,
  );
  const host = openHost(folder);
  const plants = await host.read('a?b#c%20.db');
  const first = await plants('plants');
  expect(first.columns?.map(({ name, type, primaryKey }) => [name, type, primaryKey])).toEqual([
    ['id', 'INTEGER', true],
    ['name', 'TEXT', false],
    ['height', 'REAL', false],
    ['photo', 'BLOB', false],
    ['big', 'INTEGER', false],
    ['untyped', 'ANY', false],
  ]);
  // Index 3 is the row with id 4: its height is 4 / 2.0, shown as 2, and its blob of 4 bytes is
  // told by length alone.
  expect(first.rows[3]).toEqual([
    { kind: 'integer', text: '4', truncated: false },
    { kind: 'text', text: 'plant 4', truncated: false },
    { kind: 'real', text: '2', truncated: false },
    { kind: 'blob', text: '', truncated: false, bytes: 4 },
    { kind: 'integer', text: '9007199254740993', truncated: false },
    { kind: 'null', text: '', truncated: false },
  ]);
  // There are 122 rows, the 120 counted ones and two long names, so the pages hold 50, 50 and 22.
  const second = await host.page({ cursor: first.cursor });
  const third = await host.page({ cursor: second.cursor });
  expect([second.rows.length, third.rows.length, third.hasMore, third.cursor]).toEqual([50, 22, false, null]);
  expect(third.rows.slice(-2).map(([, name]) => [name!.text.length, name!.truncated])).toEqual([
    [256, false],
    [256, true],
  ]);
  // A cursor is good for one page: the host replaces it with each answer, and after the last page
  // it holds none.
  await expect(host.page({ cursor: first.cursor })).rejects.toBe('invalid-request');
  expect(readdirSync(folder)).toEqual(['a?b#c%20.db']);
});

test('SQLite shows the tables that can be read, and why others can’t', async () => {
  const folder = makeTestFolder();
  const columns = Array.from({ length: 129 }, (_, index) => `c${index} int`);
  // Put into a statement without quoting, the odd name would drop the table "wide". "sqlites we
  // know" would be lost to a pattern such as LIKE 'sqlite_%', where the underscore stands for any
  // character. The autoincrement key makes SQLite add its own table sqlite_sequence, which must
  // stay out of the list.
  makeSqlite(
    path.join(folder, 'all.sqlite'),
    `create table wide(${columns.join()});
     create table narrow(${columns.slice(0, 30).join()});
     insert into narrow(c0, c29) values (1, 2);
     create table "odd ""name""; drop table wide; --"("a""b", "select" int);
     create table "sqlites we know"(a);
     create table sums(a int, twice int generated always as (a * 2));
     create table counted(a integer primary key autoincrement);
     create view tall as select * from narrow;
     create virtual table found using fts5(text);`,
  );
  const host = openHost(folder);
  const { objects } = await host.open('all.sqlite');
  // A readable object carries no reason field at all, hence the default of null.
  const reasons = Object.fromEntries(
    objects.map(({ name, unavailableReason = null }) => [name, unavailableReason]),
  );
  expect(reasons).toMatchObject({
    wide: 'too-many-columns',
    narrow: null,
    'odd "name"; drop table wide; --': null,
    'sqlites we know': null,
    sums: 'generated-or-hidden-columns',
    counted: null,
    tall: 'unsupported-object-kind',
    found: 'unsupported-object-kind',
  });
  expect(objects.some(({ name }) => name.startsWith('sqlite_'))).toBe(false);
  const idOf = (wanted: string) => objects.find(({ name }) => name === wanted)!.id;
  await expect(host.page({ objectId: idOf('tall') })).rejects.toBe('unsupported-object');
  // Of 30 columns, six are left from offset 24. The 1 in c0 is out of view and the 2 in c29 comes
  // last, after five nulls.
  const rest = await host.page({ objectId: idOf('narrow'), columnOffset: 24 });
  expect(rest.visibleColumns?.map(({ name }) => name)).toEqual(['c24', 'c25', 'c26', 'c27', 'c28', 'c29']);
  expect(textsOf(rest)).toEqual(['|||||2']);
  // 30 is the first offset past the last column. Null is refused too, because a default value only
  // replaces undefined.
  for (const columnOffset of [30, 129, -1, 1.5, null, '0']) {
    await expect(host.page({ objectId: idOf('narrow'), columnOffset })).rejects.toBe('invalid-request');
  }
  const odd = await host.page({ objectId: idOf('odd "name"; drop table wide; --') });
  expect(odd).toMatchObject({ rows: [], hasMore: false, columns: [{ name: 'a"b' }, { name: 'select' }] });
});

test('DuckDB shows tables and views, and none of them reaches beyond the file', async () => {
  const folder = makeTestFolder();
  // The file exists, so the view that reads it can't fail merely because it is missing.
  writeFileSync(path.join(folder, 'other.csv'), 'a\n1\n');
  const columns = Array.from({ length: 129 }, (_, index) => `${index} as c${index}`);
  // The view "lost" needs its table while it is created, so the table is dropped only afterwards.
  // The price is null for id 0, and 1 / 3 becomes 0.33 for id 1.
  await makeDuckdb(
    path.join(folder, 'version.duckdb'), // its name tells nothing about a failure
    `create table plants as select i as id, 'plant ' || i as name, [i] as list, 'abc'::blob as photo,
       case when i > 0 then (i / 3)::decimal(10, 2) end as price from range(120) r(i)`,
    'create view few as select id from plants where id < 3',
    `create view outside as select * from read_csv('${folder}/other.csv')`,
    `create table wide as select ${columns.join()}`,
    'create table gone(a int)',
    'create view lost as select * from gone',
    'drop table gone',
  );
  const host = openHost(folder);
  const { objects } = await host.open('version.duckdb');
  // The order matters: the ids used below are places in this list. A broken view still counts as
  // readable, and fails only when its rows are asked for.
  expect(objects.map(({ name, readable }) => [name, readable])).toEqual([
    ['main.few', true],
    ['main.lost', true],
    ['main.outside', true],
    ['main.plants', true],
    ['main.wide', false],
  ]);
  expect(textsOf(await host.page({ objectId: '0' }))).toEqual(['0', '1', '2']);
  await expect(host.page({ objectId: '1' })).rejects.toBe('host-failed');
  await expect(host.page({ objectId: '2' })).rejects.toBe('permission-denied');
  const first = await host.page({ objectId: '3' });
  expect(first.rows.slice(0, 2)).toEqual([
    [
      { kind: 'scalar', text: '0', truncated: false },
      { kind: 'scalar', text: 'plant 0', truncated: false },
      { kind: 'complex', text: '', truncated: true },
      { kind: 'blob', text: '', truncated: false, bytes: 3 },
      { kind: 'null', text: '', truncated: false },
    ],
    [
      { kind: 'scalar', text: '1', truncated: false },
      { kind: 'scalar', text: 'plant 1', truncated: false },
      { kind: 'complex', text: '', truncated: true },
      { kind: 'blob', text: '', truncated: false, bytes: 3 },
      { kind: 'scalar', text: '0.33', truncated: false },
    ],
  ]);
  const second = await host.page({ cursor: first.cursor });
  const third = await host.page({ cursor: second.cursor });
  expect([second.rows[0]![0]!.text, third.rows.length, third.hasMore]).toEqual(['50', 20, false]);
});

test('a program that owns the file goes on writing, and nothing old is shown after that', async () => {
  const folder = makeTestFolder();
  const file = path.join(folder, 'live.db');
  makeSqlite(file, `create table t(a); ${ROWS} insert into t select i from n`);
  const host = openHost(folder);
  const read = await host.read('live.db');
  const { cursor, snapshotEpoch } = await read('t');
  // The insertion fails where anybody holds a lock.
  makeSqlite(file, 'pragma busy_timeout = 0; insert into t values (121); create table another(a)');
  // The stamp of the file no longer matches, so the host opens it again and selects from row
  // offset 50, where the first page ended.
  const second = await host.page({ cursor });
  expect([second.rows[0], second.rows.length]).toEqual([
    [{ kind: 'integer', text: '51', truncated: false }],
    50,
  ]);
  expect(second.snapshotEpoch).not.toBe(snapshotEpoch);
  // Removes 111 to 121. The third page starts at offset 100 of the reopened file and therefore
  // ends with 110.
  makeSqlite(file, 'delete from t where a > 110');
  expect(textsOf(await host.page({ cursor: second.cursor })).at(-1)).toBe('110');
  makeSqlite(file, 'drop table t');
  // The host still turns the old id into the name "t", but the reopened file has no such table.
  await expect(read('t')).rejects.toBe('unsupported-object');
});

test.each([
  ['a clean write-ahead log', 'pragma journal_mode = wal', null],
  ['an empty journal', 'pragma journal_mode = truncate', null],
  ['a journal of zeros', 'pragma journal_mode = persist', null],
])('a closed database with %s can be read', async (_case, mode) => {
  const folder = makeTestFolder();
  makeSqlite(path.join(folder, 'a.db'), `${mode}; create table t(a); insert into t values (1)`);
  // Taken before the host opens the file, so a leftover journal is part of it. Reading must
  // neither add a file nor remove one.
  const before = readdirSync(folder);
  const read = await openHost(folder).read('a.db');
  expect(textsOf(await read('t'))).toEqual(['1']);
  expect(readdirSync(folder)).toEqual(before);
});

test('a database that is open elsewhere with some of its data beside it is refused until it is closed', async () => {
  const folder = makeTestFolder();
  const program = new DatabaseSync(path.join(folder, 'a.db'));
  // While this connection stays open, the row lies in a.db-wal. Closing it moves the row into the
  // database and removes the log, and the same host may try again because a failed opening leaves
  // it without a database.
  program.exec('pragma journal_mode = wal; create table t(a); insert into t values (1)');
  const host = openHost(folder);
  await expect(host.open('a.db')).rejects.toBe('recovery-required');
  program.close();
  await expect(host.open('a.db')).resolves.toMatchObject({ engine: 'sqlite' });
});

test('a program that is writing is waited for', async () => {
  const folder = makeTestFolder();
  makeSqlite(path.join(folder, 'a.db'), 'create table t(a)');
  writeFileSync(path.join(folder, 'a.db-journal'), 'a journal that holds something');
  // Not awaited yet, since the journal goes away only while the host is waiting. 50 ms is well
  // within the 500 ms that it grants a writer.
  const opening = openHost(folder).open('a.db');
  setTimeout(() => rmSync(path.join(folder, 'a.db-journal')), 50);
  await expect(opening).resolves.toMatchObject({ engine: 'sqlite' });
});

test('a file that is none of the two, is damaged or lies elsewhere is refused by name', async () => {
  const folder = makeTestFolder();
  makeSqlite(path.join(folder, 'good.db'), `create table t(a); ${ROWS} insert into t select i from n`);
  mkdirSync(path.join(folder, 'docs'));
  symlinkSync(folder, path.join(folder, 'docs/linked'));
  symlinkSync(path.join(folder, 'good.db'), path.join(folder, 'link.db'));
  writeFileSync(path.join(folder, 'text.db'), 'Only its name says so.');
  // Has the right signature but only 16 bytes, fewer than the 100 of a header. The damaged files
  // below are long enough to pass that check, so it is the engine that refuses them.
  writeFileSync(path.join(folder, 'short.db'), 'SQLite format 3\0');
  writeFileSync(path.join(folder, 'damaged.db'), `SQLite format 3\0${'\x01'.repeat(5_000)}`);
  writeFileSync(path.join(folder, 'damaged.duckdb'), `........DUCK${'\x01'.repeat(20_000)}`);
  await makeDuckdb(
    ':memory:',
    `set force_mbedtls_unsafe = 'true'`,
    `attach '${folder}/encrypted.duckdb' as other (encryption_key 'secret')`,
  );
  for (const [name, code] of [
    ['text.db', 'unrecognized-format'],
    ['short.db', 'unrecognized-format'],
    ['damaged.db', 'corrupt'],
    ['damaged.duckdb', 'corrupt'],
    ['encrypted.duckdb', 'unsupported-version'],
    ['missing.db', 'missing-member'],
    ['link.db', 'permission-denied'],
    ['docs/linked/good.db', 'permission-denied'],
    ['../elsewhere.db', 'permission-denied'],
    ['docs', 'invalid-request'],
    ['.', 'invalid-request'],
    ['x'.repeat(4097), 'invalid-request'],
  ]) {
    // Each case gets a new host, and the name is passed along so that a failure tells which file
    // it was.
    await expect(openHost(folder).open(name!), name).rejects.toBe(code);
  }

  const host = openHost(folder);
  await expect(host.page({ objectId: '0' })).rejects.toBe('invalid-request');
  const read = await host.read('good.db');
  await expect(host.open('good.db')).rejects.toBe('invalid-request');
  // An id that is not in the list gives no object name, and that is refused like an unreadable
  // object.
  await expect(host.page({ objectId: '7' })).rejects.toBe('unsupported-object');
  await read('t');
  renameSync(path.join(folder, 'good.db'), path.join(folder, 'moved.db'));
  // Another file under the old name counts as a change, so the host opens it again. Its content
  // then fails for good, because only a changed file is tried again.
  writeFileSync(path.join(folder, 'good.db'), 'another file');
  await expect(read('t')).rejects.toBe('unrecognized-format');
});
