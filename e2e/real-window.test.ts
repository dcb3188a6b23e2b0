import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

const TOOLS = ['Xvfb', 'openbox', 'wmctrl'];
const isInstalled = (tool: string) => spawnSync('which', [tool]).status === 0;

/** A screen that nobody sees, with a window manager; gives its name. */
async function startScreen(): Promise<string> {
  const screen = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  onTestFinished(() => void screen.kill());
  const display = await new Promise((resolve) => screen.stdio[3]!.once('data', resolve));
  const name = `:${String(display).trim()}`;
  const manager = spawn('openbox', { env: { ...process.env, DISPLAY: name }, stdio: 'ignore' });
  onTestFinished(() => void manager.kill());
  return name;
}

test.runIf(TOOLS.every(isInstalled))(
  `a real window has its title, its place and working buttons (needs ${TOOLS.join(', ')})`,
  async () => {
    const project = path.join(makeTestFolder(), 'garden');
    mkdirSync(project);
    const environment = { DISPLAY: await startScreen(), MARROVEK_TEST_WINDOWS: '1' };
    const application = await startApplication({ arguments: [project], environment });
    const window = await application.window();

    const wmctrl = (...command: string[]) =>
      execFileSync('wmctrl', command, { env: { ...process.env, ...environment }, encoding: 'utf8' });
    /** Left, top, width, height and title of each window, as the window manager lists them. */
    const windows = () =>
      wmctrl('-lG')
        .split('\n')
        .filter(Boolean)
        .map((line) => line.split(/\s+/));
    await expect.poll(() => windows().map((shown) => shown.at(-1))).toEqual(['garden']);
    const [left, top, width, height] = windows()[0]!.slice(2).map(Number);
    expect([width, height]).toEqual([1280, 840]);
    expect(Math.abs(left! - 160)).toBeLessThan(10); // in the middle, but for the frame
    expect(Math.abs(top! - 80)).toBeLessThan(40);

    wmctrl('-r', 'garden', '-b', 'add,maximized_vert,maximized_horz');
    await expect.poll(() => window.evaluate(() => innerWidth)).toBe(1600);
    wmctrl('-r', 'garden', '-b', 'remove,maximized_vert,maximized_horz');
    wmctrl('-r', 'garden', '-e', '0,0,0,200,200');
    await expect.poll(() => window.evaluate(() => [innerWidth, innerHeight])).toEqual([640, 520]);

    wmctrl('-c', 'garden');
    expect(await application.ended).toBe(0);
  },
);

test.runIf(TOOLS.every(isInstalled))(
  'a new window leaves the first one in sight, and a window is seen again after its browser has died',
  async () => {
    const environment = { DISPLAY: await startScreen(), MARROVEK_TEST_WINDOWS: '1' };
    const application = await startApplication({ environment });
    const first = await application.window();
    const loads = () => application.log().split('renderer finished loading').length - 1;
    await expect.poll(loads).toBe(1);
    await first.keyboard.press('Control+Shift+N');
    const second = await application.window(2);
    await expect.poll(loads).toBe(2);
    const left = (window: typeof first) => window.evaluate(() => screenX);
    await expect.poll(async () => (await left(second)) - (await left(first))).toBe(32);

    const [, browser] = application.processes();
    process.kill(browser!, 'SIGKILL');
    await expect.poll(loads).toBe(4);
    const windows = (await application.connect()).contexts().flatMap((context) => context.pages());
    for (const window of windows) await window.screenshot(); // nothing is drawn for a window that nobody sees
  },
);
