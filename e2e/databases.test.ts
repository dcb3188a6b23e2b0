/*
 * Opens databases made on the spot, one of SQLite and one of DuckDB, while something else happens
 * to them. In the first test another connection keeps writing, and the page must follow without a
 * click. In the second a view that gives no row keeps a process busy, and that process must be
 * gone after the page has crashed and again after the application has been killed.
 */
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { DuckDBInstance } from '@duckdb/node-api';
import type { Page } from 'playwright';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

test('a click on a database shows its first table, and then what another program adds', async () => {
  const project = makeTestFolder();
  const program = new DatabaseSync(path.join(project, 'garden.sqlite'));
  program.exec(`create table plants(id integer primary key, name text); insert into plants(name) values ('oxeye daisy');
    create table tools(name text); create view tall as select * from plants`);
  const application = await startApplication({ arguments: [project] });
  const page = await application.window();
  await page.getByRole('treeitem', { name: 'garden' }).click();
  await page.getByRole('tab', { name: 'plants' }).click();
  await page.getByRole('cell', { name: 'oxeye daisy' }).waitFor();

  program.exec("insert into plants(name) values ('wild carrot')");
  await page.getByRole('cell', { name: 'wild carrot' }).waitFor();
  // In this mode SQLite keeps further files beside the database while it is open, and the page
  // then reports that another program may have it open. The new table can be read once the last
  // writer has closed.
  program.exec('pragma journal_mode = wal; create table more(a)');
  await page.getByText('Another program may have it open').waitFor();
  program.close();
  await page.getByRole('tab', { name: 'more' }).waitFor();
  // Neither the program nor the application may leave one of SQLite's extra files beside the
  // database.
  expect(readdirSync(project)).toEqual(['garden.sqlite']);
});

test('nothing is left of an endless view when the page or the application dies', async () => {
  const project = makeTestFolder();
  const instance = await DuckDBInstance.create(path.join(project, 'garden.duckdb'));
  const connection = await instance.connect();
  await connection.run('create table plants as select 1 as id');
  // The recursion counts 1, 2, 3 and so on, and the condition i < 0 lets none of them through, so
  // the read goes on without giving a row.
  await connection.run(`create view endless as
    with recursive n as (select 1 as i union all select i + 1 from n) select * from n where i < 0`);
  // DuckDB locks a file that is open for writing against other processes, so it is closed before
  // the application starts.
  connection.closeSync();
  instance.closeSync();
  const application = await startApplication({ arguments: [project] });
  const loads = () => application.log().split('renderer finished loading').length - 1;
  const findHosts = () =>
    application
      .processes()
      .filter((pid) => readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('Database'));

  /** Returns the process that reads the view. */
  async function readEndlessly(page: Page): Promise<number> {
    await page.getByRole('treeitem', { name: 'garden' }).click();
    await page.getByRole('cell', { name: '1' }).waitFor();
    await page.getByRole('tab', { name: 'main.endless' }).click();
    // No row will ever come, so a tab that is disabled serves as the sign that the read is going
    // on.
    await page.locator('[role="tab"][aria-disabled="true"]').first().waitFor();
    return vi.waitFor(() => {
      const hosts = findHosts(); // fails where a process has just ended
      expect(hosts).toHaveLength(1);
      return hosts[0]!;
    });
  }

  const window = await application.window();
  const first = await readEndlessly(window);
  const devTools = await window.context().newCDPSession(window);
  devTools.send('Page.crash').catch(() => {}); // nobody is left to answer
  await expect.poll(application.processes).not.toContain(first);
  await expect.poll(loads).toBe(2);

  // The crash has made the old page object useless, so the page is looked up through a new
  // connection.
  const pages = (await application.connect()).contexts().flatMap((context) => context.pages());
  const second = await readEndlessly(pages[0]!);
  application.kill('SIGKILL');
  await application.ended;
  await expect.poll(application.processes).not.toContain(second);
});
