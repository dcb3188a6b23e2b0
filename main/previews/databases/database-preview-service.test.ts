import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { DuckDBInstance } from '@duckdb/node-api';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createHosts } from '#runtime/node/hosts.ts';
import { createDatabasePreviewService } from './database-preview-service.ts';

/** With real host processes. Window 1 has the folder open. */
function start(getMemoryBytes = () => 0) {
  const rootPath = makeTestFolder();
  const hosts = createHosts();
  const options = {
    arguments: [],
    name: 'database',
    heapMegabytes: 128,
    environment: {},
  } as const;
  const service = createDatabasePreviewService({
    spawnHost: () => hosts.start({ module: 'utility/database.ts', ...options }),
    getMemoryBytes,
  });
  onTestFinished(service.closeAll);
  const authorize = async () => rootPath;
  return {
    rootPath,
    service,
    pids: hosts.pids,
    open: (file: string, id: string = randomUUID(), owner = 1) =>
      service.open(owner, { version: 1, id, rootPath, path: file }, authorize),
    page: (id: string, objectId: string) =>
      service.page(1, { version: 1, id, rootPath, objectId }, authorize),
  };
}

async function runDuckdb(file: string, ...statements: readonly string[]): Promise<void> {
  const instance = await DuckDBInstance.create(file);
  const connection = await instance.connect();
  for (const statement of statements) await connection.run(statement);
  connection.closeSync();
  instance.closeSync();
}

function makeSqlite(file: string): void {
  const database = new DatabaseSync(file);
  database.exec('create table t(a); insert into t values (1)');
  database.close();
}

test('a view that never ends takes its process along when the window closes, and locks nobody out', async () => {
  const { rootPath, service, pids, open, page } = start();
  const file = path.join(rootPath, 'a.duckdb');
  const endless =
    'with recursive n as (select 1 as i union all select i + 1 from n) select * from n where i < 0';
  await runDuckdb(file, 'create table t as select 1 as a', `create view endless as ${endless}`);
  const info = await open('a.duckdb', 'one');
  expect(info).toMatchObject({ engine: 'duckdb', objects: [{ name: 'main.endless' }, { name: 'main.t' }] });
  expect(info.expiresAt).toBeGreaterThan(Date.now());
  await expect(page('one', '1')).resolves.toMatchObject({ rows: [[{ text: '1' }]] });

  const reading = page('one', '0');
  reading.catch(() => {});
  await runDuckdb(file, 'insert into t values (2)');
  await service.closeOwner(1);
  await expect(reading).rejects.toThrow('cancelled');
  expect([service.sessionCount(), pids()]).toEqual([0, []]);
  await expect(page('one', '1')).rejects.toThrow('session-expired');
});

test('who looks through ten databases quickly sees the last one, and who looks at five at once sees them all', async () => {
  const { rootPath, service, open, page, pids } = start();
  makeSqlite(path.join(rootPath, 'a.db'));
  for (let count = 0; count < 10; count += 1) {
    open('a.db', `passing-${count}`).catch(() => {});
    service.close(1, `passing-${count}`).catch(() => {});
  }
  for (let count = 0; count < 5; count += 1) {
    await open('a.db', `seen-${count}`);
    service.close(1, `seen-${count}`).catch(() => {});
  }
  const four = await Promise.all(['a', 'b', 'c', 'd'].map((id) => open('a.db', id)));
  expect(four).toHaveLength(4);
  for (const id of ['b', 'a', 'c', 'd']) await page(id, '0');
  await open('a.db', 'e');
  await expect(page('b', '0')).rejects.toThrow('session-expired');
  await expect(page('a', '0')).resolves.toMatchObject({ rows: [[{ text: '1' }]] });
  await expect(open('a.db', 'a')).rejects.toThrow('invalid-request');
  await expect(open('a.db', 'a', 2)).resolves.toMatchObject({ engine: 'sqlite' });
  await service.closeRoot(1, rootPath);
  expect([service.sessionCount(), pids().length]).toEqual([1, 1]);
});

test('a host that fails, takes too much memory or is asked twice ends its session only', async () => {
  let bytes = 0;
  const { rootPath, service, open, page, pids } = start(() => bytes);
  makeSqlite(path.join(rootPath, 'a.db'));
  await open('a.db', 'killed');
  process.kill(pids()[0]!, 'SIGKILL');
  await vi.waitUntil(() => service.sessionCount() === 0);

  await open('a.db', 'asked-twice');
  const answers = await Promise.allSettled([page('asked-twice', '0'), page('asked-twice', '0')]);
  expect(answers.map(({ status }) => status)).toContain('rejected');
  await vi.waitUntil(() => service.sessionCount() === 0);

  await open('a.db', 'large');
  bytes = 600 * 1024 ** 2;
  await vi.waitUntil(() => pids().length === 0);
});

test('only the windows that have the folder get anything of it', async () => {
  const { rootPath, service, open } = start();
  makeSqlite(path.join(rootPath, 'a.db'));
  const request = { version: 1, id: 'one', rootPath };
  const refuse = async () => {
    throw new Error('No local workspace is assigned to this window.');
  };
  await expect(service.open(1, { ...request, path: 'a.db' }, refuse)).rejects.toThrow('assigned');
  await open('a.db', 'one');
  await expect(service.page(1, { ...request, objectId: '0' }, async () => '/elsewhere')).rejects.toThrow(
    'permission-denied',
  );
  for (const id of ['', 'a_b', 'a.b', 'a'.repeat(101), undefined]) {
    await expect(service.open(1, { ...request, id, path: 'a.db' }, refuse)).rejects.toThrow(
      'invalid-request',
    );
  }
  expect(service.sessionCount()).toBe(0);
});
