import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { killBrowser, startApplication } from './application.ts';

const TOOLS = ['Xvfb', 'openbox', 'wmctrl', 'xdotool'];
const isInstalled = (tool: string) => spawnSync('which', [tool]).status === 0;

/** A screen that nobody sees, with a window manager; gives its name. */
async function startScreen(size = '1600x1000'): Promise<string> {
  const screen = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', `${size}x24`], {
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
  `a real window has its title and place, does what its frame asks, and keeps the browser's menu away (needs ${TOOLS.join(', ')})`,
  async () => {
    const project = path.join(makeTestFolder(), 'garden');
    mkdirSync(project);
    writeFileSync(path.join(project, 'plan.txt'), 'Beans\n');
    const environment = { DISPLAY: await startScreen(), MARROVEK_TEST_WINDOWS: '1' };
    const application = await startApplication({ arguments: [project], environment });
    const window = await application.window();
    const run = (tool: string, ...command: string[]) =>
      execFileSync(tool, command, { env: { ...process.env, ...environment }, encoding: 'utf8' });

    /** As the window manager lists them. */
    const windows = () =>
      [...run('wmctrl', '-lG').matchAll(/^\S+ +\S+ +(\d+) +(\d+) +(\d+) +(\d+) +\S+ (.*)$/gm)].map(
        ([, left, top, width, height, title]) => ({ left, top, size: `${width} × ${height}`, title }),
      );
    const title = 'MarroVek Development - garden';
    await expect.poll(windows).toMatchObject([{ size: '1280 × 840', title }]);
    const corner = () => [Number(windows()[0]!.left), Number(windows()[0]!.top)] as const;
    const isCentred = () => Math.abs(corner()[0] - 160) < 10 && Math.abs(corner()[1] - 80) < 40; // but for the frame
    await expect.poll(isCentred).toBe(true); // the window manager lets it fly there
    const [left, top] = corner();

    const countShown = () => run('xdotool', 'search', '--onlyvisible', '--name', '').split('\n').length;
    const rightClick = (x: number, y: number) =>
      run('xdotool', 'mousemove', String(left + x), String(top + y), 'click', '3');
    const line = window.locator('.cm-line').first();
    await line.waitFor();
    const shown = countShown();
    rightClick(640, 15); // the page's title bar
    const { x, y } = (await line.boundingBox())!;
    rightClick(x + 20, y + 10);
    await window.getByRole('menuitem', { name: 'Paste' }).waitFor();
    expect(countShown()).toBe(shown);
    await window.keyboard.press('Escape');

    run('wmctrl', '-r', title, '-b', 'add,maximized_vert,maximized_horz');
    await expect.poll(() => window.evaluate(() => innerWidth)).toBe(1600);
    run('wmctrl', '-r', title, '-b', 'remove,maximized_vert,maximized_horz');
    run('wmctrl', '-r', title, '-e', '0,0,0,200,200');
    await expect.poll(() => window.evaluate(() => [innerWidth, innerHeight])).toEqual([640, 520]);

    run('wmctrl', '-c', title);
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
    await first.getByRole('button', { name: 'Open folder' }).waitFor(); // by then it knows which keys mean the application
    await first.keyboard.press('Control+Shift+N');
    const second = await application.window(2);
    await expect.poll(loads).toBe(2);
    const left = (window: typeof first) => window.evaluate(() => screenX);
    await expect.poll(async () => (await left(second)) - (await left(first))).toBe(32);

    await killBrowser(second);
    await expect.poll(loads).toBe(4);
    const windows = (await application.connect()).contexts().flatMap((context) => context.pages());
    for (const window of windows) await window.screenshot(); // nothing is drawn for a window that nobody sees
  },
);

test.runIf(TOOLS.every(isInstalled))(
  'a window keeps its least size only as far as the screen and its window manager have room',
  async () => {
    const environment = { DISPLAY: await startScreen('1024x480'), MARROVEK_TEST_WINDOWS: '1' };
    const window = await (await startApplication({ environment })).window();
    await window.getByRole('button', { name: 'Open folder' }).waitFor();
    const size = () => window.evaluate(() => [innerWidth, innerHeight]);
    await expect.poll(size).toEqual([1024, 448]);
    const resize = (width: number, height: number) =>
      execFileSync('wmctrl', ['-r', 'MarroVek', '-e', `0,0,0,${width},${height}`], {
        env: { ...process.env, ...environment },
      });
    const makeTooSmall = async () => {
      resize(800, 448);
      await expect.poll(size).toEqual([800, 448]);
      resize(500, 400);
      await expect.poll(size).toEqual([640, 448]);
    };
    await makeTooSmall();
    await makeTooSmall();

    // As a window manager does that lays out its windows side by side.
    let lastPutBack = performance.now();
    const putBack = async () => {
      if ((await size())[0] !== 500) {
        resize(500, 400);
        lastPutBack = performance.now();
      }
      return performance.now() - lastPutBack;
    };
    await expect.poll(putBack).toBeGreaterThan(3_000);

    await makeTooSmall();
  },
);
