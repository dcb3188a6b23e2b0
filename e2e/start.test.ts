/*
 * Starts the real application in one test after another and checks how it opens windows, passes
 * work between starts, recovers and ends. Tests that need it running await `startApplication`,
 * while those about a start that ends by itself call `launch` and watch `ended`. Results are read
 * from exit codes, window titles, page text, the log and the list of living processes. What
 * settles only after a delay is polled, so a single early look cannot fail a test.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { killBrowser, launch, startApplication } from './application.ts';

/**
 * The last part of the path is `name`, which the tests then look for in a window's title.
 * `mkdirSync` is not recursive here, so it throws if the folder exists already.
 */
function makeProject(name: string): string {
  const folder = path.join(makeTestFolder(), name);
  mkdirSync(folder);
  return folder;
}

test('a window names its folder, and a second start hands its own over', async () => {
  const application = await startApplication({ arguments: [makeProject('garden')] });
  const window = await application.window();
  await expect.poll(() => window.title()).toContain('garden');

  const second = application.launchAgain(makeProject('kitchen'));
  expect(await second.ended).toBe(0);
  const secondWindow = await application.window(2);
  await expect.poll(() => secondWindow.title()).toContain('kitchen');
});

test('a window speaks the language of its system', async () => {
  const environment = { LC_ALL: 'de_DE.UTF-8', LANGUAGE: 'de' };
  const application = await startApplication({ arguments: [makeProject('garden')], environment });
  const window = await application.window();
  await window.getByText('Dieses Projekt ist leer').waitFor();
});

test('whoever names a folder that is not there hears of it', async () => {
  const application = await startApplication({ arguments: ['/nowhere/garden'] });
  const window = await application.window();
  const pages = () => window.context().pages();
  // Waiting for the second page comes first: with only one page, `at(-1)` would be the window
  // itself.
  await expect.poll(() => pages().length).toBe(2);
  await pages().at(-1)!.getByText('/nowhere/garden').waitFor();
});

test('of two starts at the same moment one becomes the application', async () => {
  const folder = makeTestFolder();
  // Both share one folder and neither is awaited before the other starts, so they compete for it.
  const [first, second] = [launch({ folder }), launch({ folder })];
  // Whichever ends first yields its rival: if `first` ends, `other` is `second`, and the next line
  // checks the exit code of `first`.
  const other = await Promise.race([first.ended.then(() => second), second.ended.then(() => first)]);
  expect(await (other === first ? second : first).ended).toBe(0);
  // Asked to quit before that, it would open the window that the other start has wished for, and stay.
  await expect.poll(other.log).toContain('finished loading');
});

test('without a browser, one line says what to do', async () => {
  const application = launch({ environment: { MARROVEK_BROWSER: '/nowhere/chromium' } });
  expect(await application.ended).toBe(1);
  // Without the `m` flag the anchors span the whole log, and `.` matches no line break, so a
  // second line of output would fail this.
  expect(application.log()).toMatch(/^.*MARROVEK_BROWSER.*\n$/);
});

test('it goes on when its terminal is gone', async () => {
  const application = await startApplication();
  await application.window();
  application.closeTerminal();
  expect(await application.launchAgain(makeProject('garden')).ended).toBe(0);
  const window = await application.window(2);
  await expect.poll(() => window.title()).toContain('garden');
});

test('it quits on SIGTERM', async () => {
  const application = await startApplication();
  await application.window();
  application.kill('SIGTERM');
  expect(await application.ended).toBe(0);
  await expect.poll(application.processes).toEqual([]); // the browser's own processes end a moment after it
});

test.each([0, 1])(
  'it quits when its user logs out, which ends its browser at the same moment, with %i windows',
  async (count) => {
    const application = await startApplication({ arguments: [makeProject('garden')] });
    // With 0 the signals go out without waiting for a window.
    if (count > 0) await application.window();
    for (const pid of application.processes()) process.kill(pid, 'SIGTERM');
    expect(await application.ended).toBe(0);
  },
);

test('nothing is left of it when it is killed', async () => {
  const application = await startApplication();
  await application.window();
  application.kill('SIGKILL');
  await application.ended;
  await expect.poll(application.processes).toEqual([]);
});

test('a window comes back with its folder when its page crashes or loses its connection, and when the browser dies', async () => {
  const folder = makeTestFolder();
  const [browser, sign] = ['browser', 'sign'].map((name) => path.join(folder, name)) as [string, string];
  // The one that starts while there is a sign can open no windows.
  const script = `#!/bin/sh\nrm ${sign} 2>/dev/null && set -- "$@" --disable-extensions\nexec ${findBrowser()} "$@"`;
  // `rm` succeeds only while the sign exists and removes it, so one sign changes one start. `exec`
  // puts the browser in the shell's place, under the same process id.
  writeFileSync(browser, script, { mode: 0o755 });
  const environment = { MARROVEK_BROWSER: browser };
  const application = await startApplication({ arguments: [makeProject('garden')], environment });
  const window = await application.window();
  // Splitting gives one piece more than there are matches: two loads make three pieces, hence 2.
  const loads = () => application.log().split('renderer finished loading').length - 1;
  await expect.poll(loads).toBe(1);
  const page = await window.context().newCDPSession(window);
  page.send('Page.crash').catch(() => {}); // nobody is left to answer
  await expect.poll(loads).toBe(2);

  // As a system does that is short of memory.
  await killBrowser(window, 'network.mojom.NetworkService');
  await expect.poll(loads).toBe(3);

  // Written only now, so that the earlier starts ran with their arguments unchanged.
  writeFileSync(sign, '');
  await killBrowser(window);
  await expect.poll(loads).toBe(4);
  // The earlier `window` belonged to the browser just killed, so the pages are fetched over a new
  // connection.
  const pages = (await application.connect()).contexts().flatMap((context) => context.pages());
  await pages[0]!.getByText('garden', { exact: true }).first().waitFor();
});
