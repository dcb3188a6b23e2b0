/*
 * Runs the application on a fake runtime that supplies the windows, pages, launches, user's
 * answers and exit code, while workspaces and files are real ones in a test folder. Each test
 * begins with `start`, which returns a function listing the pages open at that moment. Calling
 * that function also connects new pages to `saves`, so a page answers requests to save only after
 * it has been listed once. Results that arrive later are awaited with `vi.waitFor`.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createFakeRuntime, type FakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { FakePage } from '#runtime/fake/fake-page.ts';
import { startTestApplication } from './test-application.ts';

let folder: string;
let notes: string;
let fake: FakeRuntime;

beforeEach(async () => {
  folder = makeTestFolder();
  notes = path.join(folder, 'notes');
  await mkdir(notes);
  // The fake is tied to the test's folder, so a second one created with the same folder finds what
  // the first application stored.
  fake = createFakeRuntime({ folder });
  vi.spyOn(console, 'info').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

/** Starts the application; its pages answer each request to save with `saves`. */
async function start({
  workspacePath = null as string | null,
  saves = async (_page: FakePage) => true,
} = {}) {
  await startTestApplication(fake.runtime, workspacePath);
  // Remembers which pages already have a listener. The function below goes over all windows each
  // time, and without this set a page listed twice would answer one request twice.
  const answering = new Set<FakePage>();
  return () =>
    fake.runtime.windows().map((window) => {
      const page = fake.inside(window.page);
      if (!answering.has(page)) {
        answering.add(page);
        // The answer repeats the `requestId` of the request, and a refusal from `saves` is
        // reported as a full disk.
        page.on('document-session:flush-requested', (request) => {
          void saves(page).then((ok) => {
            const { requestId } = request as { requestId: string };
            page.send(
              'document-session:flush-result',
              ok ? { requestId, ok } : { requestId, ok, error: 'Disk full' },
            );
          });
        });
      }
      return page;
    });
}

test('a start with a folder shows it, and the next start brings it back', async () => {
  const pages = await start({ workspacePath: notes });
  const [page] = pages();
  expect(await page?.request('window:get-initial-workspace')).toMatchObject({ path: notes, error: null });
  const title = () => fake.outside(fake.runtime.windows()[0]!).title;
  expect(title()).toBe('MarroVek - notes');
  await page?.request('workspace:show-homepage');
  expect(title()).toBe('MarroVek');

  // A new runtime on the same folder plays the next start. No folder is passed this time, so the
  // path can only come from what was remembered, although the page went to the homepage before.
  fake = createFakeRuntime({ folder });
  const [later] = (await start())();
  expect(await later?.request('window:get-initial-workspace')).toMatchObject({ path: notes, error: null });
});

test("a window's viewers load its files until it closes the folder", async () => {
  await writeFile(path.join(notes, 'a.md'), 'text');
  const pages = await start({ workspacePath: notes });
  const [page] = pages();
  await page!.request('window:get-initial-workspace');
  const file = { rootPath: notes, path: 'a.md' };
  const { url } = (await page!.request('workspace:get-file-url', file)) as { url: string };
  expect(await (await page!.fetch(url)).text()).toBe('text');

  // The second window gets the parent of `notes`. The file lies inside it, yet a request that
  // names `notes` as its root must be refused there.
  fake.launchAgain({ handOver: { version: 1, workspacePath: folder } });
  await vi.waitFor(() => expect(pages()).toHaveLength(2));
  await pages()[1]!.request('window:get-initial-workspace');
  await expect(pages()[1]!.request('workspace:read-file', file)).rejects.toThrow('does not match');

  await page!.request('workspace:detach-current', notes);
  // The address was handed out while the folder was open and worked then; it must stop working
  // once the folder is detached.
  expect((await page!.fetch(url)).status).toBe(403);
  await expect(page!.request('workspace:read-file', file)).rejects.toThrow('No local workspace');
});

test('folders can be shown and put away while the disk takes no note of them', async () => {
  // A directory stands where the state file belongs, so each attempt to write that file fails.
  await mkdir(path.join(folder, 'data/desktop-workspace-state.json'), { recursive: true }); // never a file
  const complaints = vi.spyOn(console, 'error').mockImplementation(() => {});
  await writeFile(path.join(notes, 'a.md'), 'text');
  const [page] = (await start({ workspacePath: notes }))();
  expect(await page!.request('window:get-initial-workspace')).toMatchObject({ path: notes, error: null });
  const save = { rootPath: notes, path: 'a.md', content: 'more' };
  expect(await page!.request('workspace:write-file', save)).toMatchObject({ ok: true });
  expect(await page!.request('workspace:detach-current', notes)).toMatchObject({ workspaces: [] });
  expect(await page!.request('workspace:open-dropped-current', notes)).toMatchObject({ path: notes });
  // Shows that remembering really failed; otherwise the steps above would prove nothing about such
  // a disk.
  expect(complaints).toHaveBeenCalledWith('Unable to remember the open folders:', expect.anything());
});

test('a second start shows its folder in the window that has it, or in a new one', async () => {
  const pages = await start({ workspacePath: notes });
  // Both launches come before the first page has asked for its workspace. The one for `notes` must
  // still find that window, so two windows are expected and not three.
  fake.launchAgain({ handOver: { version: 1, workspacePath: notes } });
  fake.launchAgain({ handOver: { version: 1, workspacePath: folder } });
  await vi.waitFor(() => expect(pages()).toHaveLength(2));
  await pages()[0]?.request('window:get-initial-workspace'); // only now does the first one show it
  await vi.waitFor(() => {
    const titles = fake.runtime.windows().map((window) => fake.outside(window).title);
    expect(titles).toEqual(['MarroVek - notes', `MarroVek - ${path.basename(folder)}`]);
  });
});

test('closing the last window saves its documents and ends the application', async () => {
  const saves = vi.fn(async () => true);
  const pages = await start({ saves });
  // Called for its side effect: it connects the page to `saves`, without which the closing window
  // would get no answer.
  pages();
  fake.runtime.windows()[0]?.act('close');
  await vi.waitFor(() => expect(fake.exitCode).toBe(0));
  expect(saves).toHaveBeenCalledOnce();
});

test.each(['is about to close', 'has just closed'])(
  'a start that comes when the last window %s gets one of its own',
  async (moment) => {
    const launch = () => fake.launchAgain({ handOver: { version: 1, workspacePath: notes } });
    const isEarly = moment === 'is about to close';
    // In the early case the launch arrives in the middle of saving, while the window still exists
    // but is already closing.
    const saves = async () => {
      if (!isEarly) return true;
      launch();
      await delay(1_000); // long enough for this window to answer
      return true;
    };
    const pages = await start({ workspacePath: notes, saves });
    const [first] = pages();
    await first!.request('window:get-initial-workspace');
    // In the late case the launch comes from the event itself, when no window is left.
    if (!isEarly) fake.runtime.on('last-window-closed', launch);
    fake.runtime.windows()[0]?.act('close');
    // Waited for first, because the old window alone would also satisfy the count of one below.
    await vi.waitFor(() => expect(first!.page.destroyed).toBe(true));
    await vi.waitFor(() => expect(fake.runtime.windows()).toHaveLength(1));
    expect(fake.exitCode).toBeNull();
  },
);

test('a window whose documents cannot be saved stays, and the quit with it', async () => {
  let diskFull = true;
  // `first` is declared on the next line. That works because this function runs only when a page
  // is asked to save, long after the assignment.
  const pages = await start({ saves: async (page) => page !== first || !diskFull });
  const first = pages()[0];
  fake.launchAgain({ handOver: { version: 1, workspacePath: notes } });
  await vi.waitFor(() => expect(pages()).toHaveLength(2));
  const cancelled = vi.fn();
  first?.on('document-session:close-cancelled', cancelled);
  vi.spyOn(console, 'warn').mockImplementation(() => {});

  // The answer is set before the quit, so that it is ready when the failed save leads to the
  // question.
  fake.user.answerNext('Keep Window Open');
  fake.runtime.quit();
  await vi.waitFor(() => expect(cancelled).toHaveBeenCalledOnce());
  // The second window could save and is gone; only the one with the full disk remains, and the
  // application keeps running.
  await vi.waitFor(() => expect(pages()).toEqual([first]));
  expect(fake.exitCode).toBeNull();

  diskFull = false;
  fake.runtime.quit();
  await vi.waitFor(() => expect(fake.exitCode).toBe(0));
});

test('a page that has crashed closes without being asked', async () => {
  const saves = vi.fn(async () => true);
  // The page is listed here and so connected to `saves`; the missing call at the end therefore
  // means that it was not asked.
  const [page] = (await start({ saves }))();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  page?.crash();
  fake.runtime.windows()[0]?.act('close');
  await vi.waitFor(() => expect(fake.exitCode).toBe(0));
  expect(saves).not.toHaveBeenCalled();
});

test('a page whose script was stopped saves its documents and loads again, but not for ever', async () => {
  let diskFull = true;
  const saves = vi.fn(async () => !diskFull);
  const [page] = (await start({ saves }))();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Kept from the start, since `gone` on this frame tells whether the page has been loaded anew.
  const { mainFrame } = page!.page;
  // The clock is fixed by hand: the first stop is at 1,000,000 ms and the second at 2,000,000 ms,
  // far apart. The third comes at the same time as the second.
  vi.spyOn(performance, 'now').mockReturnValue(1e6);
  page?.stop();
  // The logged error marks the end of the first attempt, so the frame is checked after the failed
  // save and not before it.
  await vi.waitFor(() => expect(console.error).toHaveBeenCalledOnce());
  expect(mainFrame.gone).toBe(false); // it still has the text

  diskFull = false;
  vi.spyOn(performance, 'now').mockReturnValue(2e6);
  page?.stop();
  await vi.waitFor(() => expect(mainFrame.gone).toBe(true));
  page?.stop();
  // One save that failed and one that worked; the third stop adds none.
  expect(saves).toHaveBeenCalledTimes(2);
});

test('a key opens another window, without a folder', async () => {
  const pages = await start({ workspacePath: notes });
  expect(pages()[0]?.press({ key: 'N', control: true, shift: true })).toBe(false);
  await vi.waitFor(() => expect(pages()).toHaveLength(2));
  // The new window must not take over the folder of the window in which the key was pressed.
  expect(await pages()[1]?.request('window:get-initial-workspace')).toMatchObject({
    path: null,
    error: null,
  });
});
