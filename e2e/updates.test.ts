/*
 * Installs version 1.0.0, lets a publisher offer two further releases, and drives the application
 * through a renewal that works and one that fails. Each step is the same: publish, check from a
 * window, click Restart, then look for the window of the version that should be running. The order
 * counts, since a check sees only what was published before it. Windows are found by the version
 * they report, because a restart leaves the earlier page useless.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { BrowserContext, Page } from 'playwright';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import { TEST_MS } from '../scripts/patience.ts';
import { startInstalled, startPublisher, type InstalledApplication } from './installed-application.ts';

/** The window of this version, as soon as it is there: the one before may have to save and end first. */
function findWindow({ connect }: InstalledApplication, version: string): Promise<Page> {
  // Every round connects anew, since a restart can end the process behind an earlier connection.
  // Only a truthy result ends the wait, so `undefined` means another try in 100 ms.
  return vi.waitUntil(
    async () => {
      const browser = await connect();
      for (const page of browser?.contexts().flatMap((context) => context.pages()) ?? []) {
        const state = await page
          .evaluate(() => (marrovekDesktop as DesktopWith<'updates'>).getUpdateState())
          .catch(() => null); // it comes or goes
        if (state?.currentVersion === version) return page;
      }
      // Reached only when no window matched. The connection of a found page stays open, because
      // the page works through it.
      await browser?.close();
      return undefined;
    },
    { interval: 100, timeout: TEST_MS },
  );
}

/** The first folder of each window. */
async function listFolders(context: BrowserContext): Promise<readonly string[]> {
  // Sorted, so that the order in which windows open plays no part; a window without a folder
  // counts as 'none'.
  const shown = context.pages().map((page) => page.evaluate(() => marrovekDesktop!.getInitialWorkspace()));
  return (await Promise.all(shown)).map(({ path: folder }) => folder ?? 'none').toSorted();
}

const checkForUpdates = (window: Page) =>
  window.evaluate(() => (marrovekDesktop as DesktopWith<'updates'>).checkForUpdates());

test.runIf(process.platform === 'linux')(
  'an installed application renews itself, keeps what was typed, and goes back from a version that fails',
  { timeout: 2 * TEST_MS },
  async () => {
    const home = makeTestFolder();
    const publisher = await startPublisher(home);
    onTestFinished(publisher.close);
    const [project, other] = [path.join(home, 'garden'), path.join(home, 'kitchen')];
    for (const folder of [project, other, path.join(home, 'marrovek')]) mkdirSync(folder);
    writeFileSync(path.join(project, 'soil.txt'), 'Chalk');
    const known = { recentWorkspacePaths: [other] };
    writeFileSync(path.join(home, 'marrovek/desktop-workspace-state.json'), JSON.stringify(known));
    const application = startInstalled(home, [path.join(publisher.installed, 'marrovek'), project]);
    onTestFinished(application.kill);

    const first = await findWindow(application, '1.0.0');
    await first.evaluate((folder) => marrovekDesktop!.openWorkspaceInNewWindow(folder), other);
    await publisher.publish('1.1.0', (release) => {
      // Large, and not looked at here.
      for (const name of ['@duckdb', '@earendil-works']) {
        // Without `force`, this throws if a folder is absent, so both names must exist in the
        // release.
        rmSync(path.join(release, 'node_modules', name), { recursive: true });
      }
    });
    expect(await checkForUpdates(first)).toMatchObject({ status: 'downloaded', availableVersion: '1.1.0' });
    await first.getByRole('treeitem', { name: 'soil' }).click();
    await first.locator('.cm-content').click();
    await first.keyboard.press('Control+End');
    await first.keyboard.type(' and clay');
    // Nothing waits for a save between typing and this click, so 'Chalk and clay' on disk shows
    // that the restart lost no text.
    await first.getByRole('button', { name: 'Restart' }).click();
    const next = await findWindow(application, '1.1.0');
    expect(readFileSync(path.join(project, 'soil.txt'), 'utf8')).toBe('Chalk and clay');
    // The process that was started first has ended without an error; the window of 1.1.0 belongs
    // to a later one.
    expect(application.process.exitCode).toBe(0);
    // Windows may come back one after the other, hence the poll. 'garden' sorts before 'kitchen',
    // which gives this order.
    await expect.poll(() => listFolders(next.context())).toEqual([project, other]);

    await publisher.publish('1.2.0', (release) => {
      for (const name of ['dist', 'node_modules', 'out'])
        rmSync(path.join(release, name), { recursive: true });
      mkdirSync(path.join(release, 'out'));
      // This release can be downloaded and started, but it ends with code 1 before it shows a
      // window.
      writeFileSync(path.join(release, 'out/main.js'), 'process.exit(1);');
    });
    expect(await checkForUpdates(next)).toMatchObject({ status: 'downloaded', availableVersion: '1.2.0' });
    await next.getByRole('button', { name: 'Restart' }).click();
    // Waiting for this file first matters: the 1.1.0 window from before the restart could
    // otherwise be taken for the one that came back.
    await vi.waitUntil(() => existsSync(path.join(publisher.installed, 'refused')), TEST_MS);
    const kept = await findWindow(application, '1.1.0');
    // 1.2.0 is still what the publisher offers, so this answer means that the refused version is
    // not proposed again.
    expect(await checkForUpdates(kept)).toMatchObject({ status: 'not-available' });
  },
);
