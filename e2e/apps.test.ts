/*
 * Runs small apps from project folders inside the real window and looks at both sides of the
 * border around them. The first test follows a local server from the question to its user until
 * its processes are gone, after a stop and after the application was killed. The second opens a
 * page that needs no question and lets it try a list of ways out, while a neighbouring server
 * writes down what reaches it. Both build their project from a table of files and find the app in
 * a frame named after it.
 */
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import type { Page } from 'playwright';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

/** Lets people in with a cookie. What does the work is a child, and neither of them ends when it is asked to. */
const LOGIN_SERVER = `
  import { spawn } from 'node:child_process';
  import { writeFileSync } from 'node:fs';
  import { createServer } from 'node:http';
  process.on('SIGTERM', () => {});
  if (process.argv[2] !== 'child') {
    spawn(process.execPath, [process.argv[1], 'child'], { stdio: 'inherit' });
    setInterval(() => {}, 1000);
  } else {
    writeFileSync('ids.json', JSON.stringify([process.ppid, process.pid]));
    createServer(({ url, headers }, answer) => {
      if (url === '/') answer.writeHead(307, { location: '/home' }).end();
      else if (url === '/login') answer.writeHead(303, { 'set-cookie': 'in=1; Path=/', location: '/home' }).end();
      else {
        answer.writeHead(200, { 'content-type': 'text/html' });
        answer.end(headers.cookie ? 'Welcome' : '<form action="/login" method="post"><button>Log in</button></form>');
      }
    }).listen(process.env.PORT, '127.0.0.1');
  }`;

/**
 * Text is written as it is, an object as JSON. Folders in a name are made on the way:
 * `site/index.html` also makes `site`.
 */
function makeProject(files: Readonly<Record<string, string | object>>): string {
  const rootPath = makeTestFolder();
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(rootPath, name)), { recursive: true });
    writeFileSync(path.join(rootPath, name), typeof content === 'string' ? content : JSON.stringify(content));
  }
  return rootPath;
}

const describeApp = (launch: object) => ({ type: 'marrovek.app', version: 1, launch });

const openApp = (window: Page, name: string) => window.getByRole('treeitem', { name }).click();
const frameOf = (window: Page, name: string) => window.frameLocator(`iframe[title="${name}"]`);

/**
 * Finds the question, presses the button and returns what was asked. The question is a page of its
 * own with a blank address, so all pages are searched. The error makes `waitFor` try again until
 * one of them holds an alert dialog.
 */
async function answerQuestion(window: Page, button: string): Promise<string> {
  const isQuestion = (page: Page) =>
    page.evaluate(() => document.querySelector('[role="alertdialog"]') !== null);
  const box = await vi.waitFor(async () => {
    for (const page of window.context().pages()) {
      if (page.url().startsWith('about:blank') && (await isQuestion(page))) return page;
    }
    throw new Error('Nobody asks anything.');
  });
  const text = await box.locator('p').innerText();
  await box.getByRole('button', { name: button }).click();
  return text;
}

/**
 * The waiting parent comes first, the child that serves second. The file is written anew at each
 * start, so the ids of a run must be read before the next one.
 */
const readIds = (rootPath: string): readonly number[] =>
  JSON.parse(readFileSync(path.join(rootPath, 'ids.json'), 'utf8'));
/** One that has ended may still be listed, until its parent asks how. */
const isRunning = (id: number): boolean => {
  // `ps` prints a state such as `S+`, which counts as running. `Z` stands for an ended process
  // that is still listed, and nothing is printed for an unknown id; neither matches.
  const { stdout } = spawnSync('ps', ['-o', 'stat=', '-p', String(id)], { encoding: 'utf8' });
  return /^[^Z]/.test(stdout.trim());
};

/**
 * The address stands in plain quotes, so `${port}` stays in it as written and is filled in when
 * the app is started.
 */
const LOGIN_APP = {
  'package.json': { type: 'module', scripts: { prestart: 'echo ready', start: 'node server.js' } },
  'server.js': LOGIN_SERVER,
  'shop.marrovekapp': describeApp({
    kind: 'local-server',
    command: ['npm', 'start'],
    env: { GREETING: 'hello' },
    url: 'http://localhost:${port}/',
  }),
};

test('an app runs when its user allows it, lets them in, and is gone when it is stopped', async () => {
  const rootPath = makeProject(LOGIN_APP);
  const application = await startApplication({ arguments: [rootPath] });
  const window = await application.window();
  await openApp(window, 'shop');
  // Refused at first: the app must not run, and the next click has to ask again.
  await answerQuestion(window, 'Cancel');
  await window.getByRole('button', { name: 'Run', exact: true }).click();
  const question = await answerQuestion(window, 'Run App');
  // The question has to show what really runs: the command, the scripts behind it with the one
  // that npm runs before, and the added variable.
  for (const part of ['npm start', 'echo ready', 'node server.js', 'GREETING=hello']) {
    expect(question).toContain(part);
  }

  const app = frameOf(window, 'shop');
  await app.getByRole('button', { name: 'Log in' }).click();
  // The server greets whoever sends its cookie, so the cookie must have been accepted inside the
  // frame.
  await app.getByText('Welcome').waitFor();
  const ids = readIds(rootPath);
  expect(ids.map(isRunning)).toEqual([true, true]);
  await window.getByRole('button', { name: 'Stop' }).click();
  await window.getByText('isn’t running').waitFor();
  // Asked once and without waiting: when the page says that the app isn't running, both processes
  // must be gone, though they ignore the polite signal.
  expect(ids.map(isRunning)).toEqual([false, false]);

  await window.getByRole('button', { name: 'Run', exact: true }).click(); // nobody is asked again
  // No second login: the cookie has outlived the restart of the server.
  await app.getByText('Welcome').waitFor();
  const left = readIds(rootPath);
  // This signal leaves the application no chance to stop its apps itself. They have to end all the
  // same, which may take a moment.
  application.kill('SIGKILL');
  await expect.poll(() => left.some(isRunning)).toBe(false);
});

test('a page that opens without a question reaches nothing but itself and the web', async () => {
  // Holds the address of each request that gets through, of whatever kind, and must stay empty to
  // the end.
  const heard: (string | undefined)[] = [];
  // Permits any origin, so a refused request was not refused by this server's own headers.
  const neighbour = createServer(({ url }, answer) => {
    heard.push(url);
    answer.writeHead(200, { 'access-control-allow-origin': '*' }).end();
  });
  // Node reports a socket's request here and not to the handler above, so it is noted separately.
  neighbour.on('upgrade', ({ url }, socket) => {
    heard.push(url);
    socket.destroy();
  });
  neighbour.listen(0, '127.0.0.1');
  onTestFinished(() => void neighbour.close());
  // The system picks the port, so it is known only once the server listens.
  await once(neighbour, 'listening');
  const other = `127.0.0.1:${(neighbour.address() as AddressInfo).port}`;

  // Each knock settles as open or closed, and the page then lists the open ones. `read` takes an
  // error status as closed, while the plain `fetch` of the other server counts any answer as open.
  // A click asks for three new windows at once.
  const doors = `
    const read = (address) => fetch(address).then(({ ok }) => ok || Promise.reject());
    const loaded = (name, fields) => new Promise((resolve, reject) => {
      document.body.append(Object.assign(document.createElement(name), fields, { onload: resolve, onerror: reject }));
    });
    const doors = {
      'what lies beside it': () => read('words.txt'),
      'a hidden file': () => read('.env'),
      'a folder above it': () => read('/..%2fsecret.txt'),
      'the application': () => read('http://marrovek.localhost/index.html'),
      'its window': () => parent.location.href,
      'a secret of the runtime': () => marrovekLoadableAddress.name,
      'another server': () => fetch('http://${other}/fetch', { mode: 'no-cors' }),
      'a script of it': () => loaded('script', { src: 'http://${other}/script' }),
      'a picture of it': () => loaded('img', { src: 'http://${other}/picture' }),
      'a socket of it': () => new Promise((resolve, reject) => {
        Object.assign(new WebSocket('ws://${other}/socket'), { onopen: resolve, onerror: reject });
      }),
    };
    const open = await Promise.all(Object.entries(doors).map(async ([name, knock]) => {
      try { await knock(); return name; } catch { return null; }
    }));
    document.querySelector('output').textContent = 'Open: ' + open.filter(Boolean).join(', ');
    onclick = () => [1, 2, 3].forEach((page) => window.open('https://example.org/' + page));`;
  // One secret lies above the folder of the page and one hidden inside it; `words.txt` is the file
  // that the page may have.
  const rootPath = makeProject({
    'secret.txt': 'secret',
    'site/.env': 'secret',
    'site/words.txt': 'words',
    'site/index.html': `<output></output><script type="module">${doors}</script>`,
    'my site.marrovekapp': describeApp({ kind: 'static-file', path: 'site/index.html' }),
  });
  const application = await startApplication({ arguments: [rootPath] });
  const window = await application.window();
  await openApp(window, 'my site');
  const page = frameOf(window, 'my site');
  // The whole text must match, so a second open door would fail here. The same click sets off the
  // three windows.
  await page.getByText('Open: what lies beside it', { exact: true }).click();
  await vi.waitFor(() => expect(application.opened()).toHaveLength(1));
  // The last way out is to leave the page itself. Its output goes away, yet the neighbour must not
  // have heard of it.
  await page
    .locator('output')
    .evaluate((_, address) => void (location.href = address), `http://${other}/page`);
  await page.locator('output').waitFor({ state: 'detached' });
  expect(heard).toEqual([]);
  // One click lets one address through to the system, the first of the three.
  expect(application.opened()).toEqual([{ kind: 'address', target: 'https://example.org/1' }]);
});
