/*
 * Runs the real windows, localization and project code on a fake runtime, with a temporary folder
 * as its disk. Each test acts as a page that sends requests, or as a user who answers dialogs and
 * message boxes, and then checks what the windows, the listeners or the exit code show. The setup
 * is rebuilt before each test, so no window or stored state passes from one to the next.
 */
import { mkdir, symlink } from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { resolveLocalWorkspaceIdentity } from '#local-api/files/workspace-identity.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createFakeRuntime, type FakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { loadDesktopBuildInfo } from '../launch/build-info.ts';
import { startLocalization } from '../localization/localization.ts';
import { startPlatform } from '../platform/platform.ts';
import { createTrustedIpcMain } from '../trusted-ipc.ts';
import { startWindows, type Windows } from '../windows/windows.ts';
import { startProjects, type Projects } from './projects.ts';

// With `spy` the real functions keep running, and a test can still replace a single call.
vi.mock(import('#local-api/files/workspace-identity.ts'), { spy: true });

let folder: string;
let fake: FakeRuntime;
let windows: Windows;
let projects: Projects;

beforeEach(async () => {
  folder = makeTestFolder();
  for (const name of ['application', 'garden', 'kitchen']) await mkdir(path.join(folder, name));
  await symlink(path.resolve('locales'), path.join(folder, 'application/locales'));
  fake = createFakeRuntime({
    folder,
    started: true,
    // Plays a page that has nothing left to save: it sends back the fields of each flush request
    // with `ok` added, so a closing window gets its answer.
    runPage: (page) =>
      page.on('document-session:flush-requested', (request) =>
        page.send('document-session:flush-result', { ...Object(request), ok: true }),
      ),
  });
  const { runtime } = fake;
  const applicationUrl = runtime.pageAddress('index.html');
  const ipc = createTrustedIpcMain(runtime.requests, applicationUrl);
  const userDataPath = path.join(folder, 'data');
  const platform = startPlatform({ runtime, ipc, buildInfo: loadDesktopBuildInfo({ facts: runtime.facts }) });
  const locale = await startLocalization({ runtime, ipc, userDataPath });
  windows = startWindows({
    runtime,
    ipc,
    applicationUrl,
    appName: 'MarroVek',
    iconPath: null,
    developerTools: false,
    platform,
    locale,
  });
  projects = startProjects({ runtime, ipc, userDataPath, locale, windows });
  vi.spyOn(console, 'info').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

const openWindow = async () => fake.inside((await windows.createWindow()).page);
const at = (name: string) => path.join(folder, name);

test('whoever follows a window hears of each change of its folders', async () => {
  const heard: string[] = [];
  windows.join({
    // The names are joined by commas, so a window without folders is heard as an empty string.
    foldersChanged: (_, folders) => void heard.push(folders.map(({ workspace }) => workspace.name).join()),
  });
  const page = await openWindow();
  await page.request('workspace:open-dropped-current', at('garden'));
  // The answer is laid ready before the request, because the dialog opens while the request runs.
  fake.user.pickNext([at('kitchen')]);
  await page.request('workspace:select-folder-attach');
  await page.request('workspace:detach-current', at('garden'));
  await page.request('workspace:show-homepage');
  await page.request('workspace:open-dropped-current', at('garden'));
  fake.runtime.windows()[0]?.act('close');
  await vi.waitFor(() => expect(fake.runtime.windows()).toEqual([]));
  // One entry for each step above: open, attach, detach, homepage, open again, and the closing of
  // the window, which empties it once more.
  expect(heard).toEqual(['garden', 'garden,kitchen', 'kitchen', '', 'garden', '']);
});

test('a project is forgotten also when another window has taken it off the list', async () => {
  // Forgetting warns when the folder cannot be taken off the list, and that is what happens here.
  vi.spyOn(console, 'warn').mockReturnValue();
  const [page, other] = [await openWindow(), await openWindow()];
  await page.request('workspace:open-dropped-current', at('garden'));
  await other.request('workspace:remove-recent', at('garden'));
  await page.request('workspace:forget-last');
  expect(await page.request('window:get-initial-workspace')).toMatchObject({ workspaces: [] });
});

test('a folder on a drive that does not answer leaves its window to others', async () => {
  const page = await openWindow();
  // Only the timeouts are faked, so file access and promises go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // The first lookup never settles; later ones reach the real function again, which lets the
  // second folder open.
  vi.mocked(resolveLocalWorkspaceIdentity).mockReturnValueOnce(new Promise(() => {}));
  const opening = page.request('workspace:open-dropped-current', at('garden'));
  // The expectation is attached before the clock moves, so the rejection has a handler when it
  // comes.
  const refused = expect(opening).rejects.toThrow('does not answer');
  const next = page.request('workspace:open-dropped-current', at('kitchen'));
  // The time limit must have been set before the clock is advanced, or the advance would miss it.
  await vi.waitFor(() => expect(vi.getTimerCount()).toBeGreaterThan(0));
  await vi.advanceTimersByTimeAsync(20_000);
  vi.useRealTimers();
  await refused;
  expect(await next).toMatchObject({ status: 'opened-current', path: at('kitchen') });
});

test('what does not end keeps its window, and the application', async () => {
  // A task refuses to end as long as its name is in this set, so deleting a name lets that task
  // finish.
  const running = new Set(['a terminal of the project', 'its host']);
  const end = (task: string) => async () => {
    if (running.has(task)) throw new Error(`${task} does not end`);
  };
  // The first task belongs to the project sessions, the second to the quitting of the whole
  // application, so they hold up two different stages.
  projects.sessions.join({ name: 'terminal', endTasks: end('a terminal of the project') });
  windows.quitting.join({ closeAll: end('its host') });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const page = await openWindow();
  await page.request('workspace:open-dropped-current', at('garden'));

  // First attempt: the terminal does not end, and the user keeps the window.
  fake.user.answerNext('Keep Window Open');
  fake.runtime.quit();
  await vi.waitFor(() => expect(fake.user.boxes).toHaveLength(1));
  expect(fake.runtime.windows()).toHaveLength(1);

  // Second attempt: the terminal ends and its window closes, but the host still refuses. After
  // Cancel there is a window again and no exit code.
  running.delete('a terminal of the project');
  fake.user.answerNext('Cancel');
  fake.runtime.quit();
  await vi.waitFor(() => expect(fake.user.boxes).toHaveLength(2));
  expect([fake.runtime.windows().length, fake.exitCode]).toEqual([1, null]); // a new one: the old one has closed

  // Third attempt: nothing refuses any more, so no answer is prepared and the application exits
  // with 0.
  running.clear();
  fake.runtime.quit();
  await vi.waitFor(() => expect(fake.exitCode).toBe(0));
});
