/*
 * Checks the page and bridge scripts in a real headless browser, against a page server and a
 * strict page that are set up once for all tests. Each test opens a window of its own with
 * openPage, puts code into it with run, and sends keys, clicks and drags over the DevTools
 * protocol. What the page saw is kept in globals that later run calls read back, while the host's
 * side answers through the shared links. The browser, the server, the default session and the map
 * of contexts are shared too, so a test that serves a scheme or claims a key takes that back
 * before it ends.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { createJoinedPorts } from '../joined-ports.ts';
import type { Frame, KeyPress, Page } from '../port.ts';
import { startBrowser, type BrowserProcess } from './browser-process.ts';
import { createKeyClaims } from './claimed-keys.ts';
import { createDocumentLinks } from './document-links.ts';
import { findBrowser } from './find-browser.ts';
import { serveNativePaths, type BridgeContext } from './native-paths.ts';
import {
  BRIDGE_BINDING,
  BRIDGE_WORLD,
  createPageScripts,
  INPUT_BINDING,
  NEW_WINDOW_BINDING,
} from './page-scripts.ts';
import { watchPulse } from './page-pulse.ts';
import { startPageServer, type PageServer } from './page-server.ts';
import { createTestApplication } from './test-desktop.ts';
import { createWebSessions } from './web-session.ts';

// What the page's scripts do in a real browser, with as little around them as possible and the strict policy of
// the application's own page.

const POLICY =
  "default-src 'self'; script-src 'self'; img-src 'self' marrovek-local: http:; media-src 'self' marrovek-local: " +
  "http:; connect-src 'self' marrovek-local: http: ws:; frame-src 'self' marrovek-local: http:";
/**
 * Becomes the body of a function that gets defineBridge as its parameter, so the name is no
 * global. Ports go on with window.postMessage, with the binding as data, so that the page can tell
 * them apart. In flush, functions cross both ways: the page's callback is called from here, and so
 * is the function in its result. A rejection comes back as its bare message.
 */
const BRIDGE = `defineBridge((kit) => {
  kit.on('port', (binding, ports) => window.postMessage(binding, '*', ports));
  kit.publish('desktop', {
    group: { list: [1] },
    request: kit.request,
    pathsOf: (files) => files.map(kit.pathOf),
    watch: (callback) => ({ stop: kit.on('news', callback), ready: kit.request('echo', 'ready') }),
    flush: (callback) => callback('now').then((value) => value.more(), (error) => error.message),
  });
});`;

const links = createDocumentLinks();
const sessions = createWebSessions(['marrovek-local']);
const session = sessions.session('default');
const claimKeys = createKeyClaims(links);
let application: Awaited<ReturnType<typeof createTestApplication>>;
let server: PageServer;
let browser: BrowserProcess;

// The order matters: the page has to lie in the folder that the server gets, and the browser needs
// the host rules of a server that already runs.
beforeAll(async () => {
  application = await createTestApplication();
  const { folder } = application;
  writeFileSync(path.join(folder, 'strict-bridge.js'), BRIDGE);
  // The policy allows no inline script, so the tests' own code comes in through Runtime.evaluate,
  // not through the document.
  writeFileSync(
    path.join(folder, 'dist/strict.html'),
    `<!doctype html><meta http-equiv="Content-Security-Policy" content="${POLICY}"><body>`,
  );
  const schemes = [{ name: 'marrovek-local', crossOrigin: true, streaming: true }];
  server = await startPageServer({ pageFolder: path.join(folder, 'dist'), schemes, sessions, links });
  browser = await startBrowser({
    program: findBrowser(),
    profileFolder: path.join(folder, 'profile'),
    hostRules: server.hostRules,
    headless: true,
    switches: [],
  });
  // Sends back what it got. Tests also use it as a round trip, to wait until something sent
  // earlier has reached the page.
  links.requests.handle('echo', (_event, payload) => payload);
});
// The browser's profile lies in the application's folder, so the application goes last.
afterAll(async () => {
  await browser.close();
  await server.close();
  application.remove();
});

/**
 * Keyed by the page object, not by its id, which is 1 for every page here. A later context of the
 * bridge world replaces the earlier one, as happens when a new document loads.
 */
const contexts = new Map<Page, BridgeContext>();
serveNativePaths(links, (page) => contexts.get(page)!);

/**
 * Opens a blank window, attaches to it, puts listeners and scripts in place and only then loads
 * the strict page. Scripts for new documents don't run in one that is already there, so navigating
 * earlier would leave the page without its bridge.
 */
async function openPage() {
  const root = browser.devTools.browser;
  const { targetId } = await root.send('Target.createTarget', {
    url: 'about:blank',
    newWindow: true,
    width: 800,
    height: 600,
  });
  const { sessionId } = await root.send('Target.attachToTarget', { targetId, flatten: true });
  const devTools = browser.devTools.session(sessionId);
  const page = { id: 1, mainFrame: {} as Frame } as Page;
  const newWindows: string[] = [];
  // Has to listen before Runtime.enable is sent, because that command reports the existing
  // contexts at once.
  devTools.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.name === BRIDGE_WORLD) contexts.set(page, { session: devTools, contextId: context.id });
  });
  // The payload of the bridge's binding is the ticket of its socket. Vouching for it ties the
  // socket to this page; without that the server would not let it in. Calls of the input binding
  // are passed over here, since watchPulse listens for them itself.
  devTools.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === BRIDGE_BINDING) links.vouch(payload, page, () => {});
    else if (name === NEW_WINDOW_BINDING) newWindows.push(payload);
  });
  // Requests for the application's own schemes stop here, and the session decides where they lead.
  // Status 307 makes the browser repeat the request at the new address with the same method. A
  // paused request hangs until it gets an answer.
  devTools.on('Fetch.requestPaused', ({ requestId, request, resourceType: type }) => {
    void session.decide({ address: request.url, type, frame: null, referrer: '' }).then((decision) => {
      const location = typeof decision === 'object' ? decision.redirect : '';
      const responseHeaders = [{ name: 'location', value: location }];
      return devTools.send('Fetch.fulfillRequest', { requestId, responseCode: 307, responseHeaders });
    });
  });
  const { pageWorld, bridgeWorld } = createPageScripts({
    applicationFolder: application.folder,
    bridge: { file: path.join(application.folder, 'strict-bridge.js'), arguments: [], runsIn: 'page' },
    transport: session.transport,
    allow: [],
  });
  // All of this must be done before the navigation below. The bindings are added for the bridge's
  // world by name, so the page's own scripts don't find them on their window. The script of the
  // page's world is registered first because it has to run first.
  await Promise.all([
    devTools.send('Page.enable'),
    devTools.send('Runtime.enable'),
    devTools.send('Fetch.enable', { patterns: [{ urlPattern: 'marrovek-*' }] }),
    ...[BRIDGE_BINDING, NEW_WINDOW_BINDING, INPUT_BINDING].map((name) =>
      devTools.send('Runtime.addBinding', { name, executionContextName: BRIDGE_WORLD }),
    ),
    devTools.send('Page.addScriptToEvaluateOnNewDocument', { source: pageWorld }),
    devTools.send('Page.addScriptToEvaluateOnNewDocument', { source: bridgeWorld, worldName: BRIDGE_WORLD }),
  ]);
  // Listens before navigating, as the load event could otherwise pass before anybody waits for it.
  const loaded = new Promise((resolve) => devTools.on('Page.loadEventFired', resolve));
  await devTools.send('Page.navigate', { url: 'http://marrovek.localhost/strict.html' });
  await loaded;

  // Evaluates in the page's own world, waits for a promise and returns a copy of the value, so
  // live objects stay behind in the page. A plain assignment such as "heard = []" makes a global,
  // which the next call can read.
  async function run<Value>(expression: string): Promise<Value> {
    const { result, exceptionDetails } = await devTools.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    // The description holds the message together with the stack, which is why tests look for a
    // part of it. A thrown value that is no object has no description, so the general text steps
    // in.
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }
  /** The middle of an element. */
  async function middleOf(selector: string): Promise<{ x: number; y: number }> {
    // In pixels of the viewport, as the input commands expect them: an element at x 8 that is 100
    // wide gives 58.
    return run(`(() => {
      const { x, y, width, height } = document.querySelector('${selector}').getBoundingClientRect();
      return { x: x + width / 2, y: y + height / 2 };
    })()`);
  }
  return { page, devTools, newWindows, run, middleOf };
}

test('functions, promises and failures pass between the page and its bridge', async () => {
  const { page, run } = await openPage();
  // Waits for ready before it returns, so the listener is in place when the first news goes out.
  await run(`(async () => {
    heard = [];
    watching = desktop.watch((news) => heard.push(news));
    heard.push(await watching.ready);
  })()`);
  links.send(page, 'news', { number: 1 });
  await expect.poll(() => run('heard')).toEqual(['ready', { number: 1 }]);
  await run('watching.stop()');
  // Must not be heard any more. The check at the end of the test would find a third entry beside
  // 'ready' and the first news.
  links.send(page, 'news', { number: 2 });

  // The callback gets 'now' and resolves with an object whose function the bridge then calls,
  // which gives 'now!'.
  expect(await run(`desktop.flush(async (when) => ({ more: () => when + '!' }))`)).toBe('now!');
  expect(await run(`desktop.flush(async () => { throw new Error('Not saved.'); })`)).toBe('Not saved.');
  await expect(run(`desktop.request('echo', document.body)`)).rejects.toThrow('cannot be passed');
  await expect(run(`desktop.request('echo', { at: new Date() })`)).rejects.toThrow(
    'cannot leave its process',
  );
  // What a bridge publishes is not the page's to change, not even a list deep inside it.
  await expect(run(`'use strict'; desktop.group.list.push(2)`)).rejects.toThrow('not extensible');
  expect(await run('heard.length')).toBe(2);
});

test('a port reaches the scripts of the page, and either end hears when the other closes', async () => {
  const { page, run } = await openPage();
  // One listener serves both ports and tells them apart by the name in data. Setting onmessage
  // also starts a port, so nothing waits in it unseen.
  await run(`
    heard = [];
    addEventListener('message', ({ data, ports: [port] }) => {
      port.onmessage = (event) => heard.push([data, ...event.data]);
      port.onclose = () => heard.push(data + ' closed');
      if (data === 'second') {
        port.postMessage(new Uint8Array([3]));
        port.close();
      }
    });
  `);
  const [[first, toPage], [second, alsoToPage]] = [createJoinedPorts(), createJoinedPorts()];
  const heard: unknown[] = [];
  second.on('message', (message) => heard.push(message));
  second.on('closed', () => heard.push('closed'));
  second.start();
  // Posted before the other end has left for the page, and the port is closed right after the
  // sending. The page must still hear the message first and the closing second.
  first.post(new Uint8Array([1, 2]));
  links.send(page, 'port', 'first', [toPage]);
  links.send(page, 'port', 'second', [alsoToPage]);
  first.close();
  await expect.poll(() => run('heard')).toEqual([['first', 1, 2], 'first closed']);
  await expect.poll(() => heard).toEqual([new Uint8Array([3]), 'closed']);
});

// A page can build a File with any name it likes, so a name alone must not count as a path. The
// handlers call pathsOf and store its result without waiting, which shows that the path is there
// during the event.
test('only files that the browser knows have a path, and it is there at once', async () => {
  const { devTools, run, middleOf } = await openPage();
  const [file, inner] = [path.join(application.folder, 'bridge.js'), path.join(application.folder, 'inner')];
  mkdirSync(inner);
  // The drop at the end is made by script and holds just the forged file. It is handled before run
  // returns, so the first entry in heard is a list with one empty path.
  await run(`
    document.body.innerHTML = '<input type="file" multiple><p>Drop here</p>';
    heard = [];
    const forged = new File(['x'], ${JSON.stringify(file)});
    document.querySelector('input').onchange = ({ target }) => heard.push(desktop.pathsOf([...target.files, forged]));
    document.querySelector('p').ondragover = (event) => event.preventDefault();
    document.querySelector('p').ondrop = ({ dataTransfer }) => heard.push(desktop.pathsOf([...dataTransfer.files]));
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(forged);
    document.querySelector('p').dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true }));
  `);
  // The protocol hands out node ids only after the document was asked for, so this has to come
  // before the query.
  const { root } = await devTools.send('DOM.getDocument');
  const { nodeId } = await devTools.send('DOM.querySelector', { nodeId: root.nodeId, selector: 'input' });
  // Acts like a choice by the user and fires change. The handler adds the forged file to the
  // chosen one, hence a path followed by an empty one.
  await devTools.send('DOM.setFileInputFiles', { nodeId, files: [file] });
  await expect.poll(() => run('heard')).toEqual([[''], [file, '']]);

  const drag = { ...(await middleOf('p')), data: { items: [], files: [inner, file], dragOperationsMask: 1 } };
  // The browser sends a drop on only if the page has accepted the drag before, which the dragover
  // handler does with preventDefault.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await devTools.send('Input.dispatchDragEvent', { type, ...drag });
  }
  await expect.poll(() => run('heard.at(-1)')).toEqual([inner, file]);
});

test('links, drops and scripts open no window, and the page can keep a link for itself', async () => {
  const { devTools, newWindows, run, middleOf } = await openPage();
  // Nothing has been pressed in this page yet, and '/unasked' must not turn up in the list of new
  // windows below.
  await run(`(async () => {
    const frame = Object.assign(document.createElement('iframe'), { src: '/strict.html' });
    document.body.append(frame);
    await new Promise((resolve) => { frame.onload = resolve; });
    frame.contentWindow.open('/unasked');
  })()`);
  // The link 'kept' notes whether its click was already prevented when the page's handler ran,
  // then prevents it itself. The link 'blank' stops its click from bubbling, so a listener that
  // waits for it further up would miss it.
  await run(`
    document.body.innerHTML = '<a id="plain" href="https://example.org/plain">plain</a> ' +
      '<a id="blank" target="_blank" href="https://example.org/blank">blank</a> ' +
      '<a id="kept" target="_blank" href="https://example.org/kept">kept</a> ' +
      '<a id="mail" href="mailto:ada@example.org">mail</a>';
    kept.onclick = (event) => { seen = event.defaultPrevented; event.preventDefault(); };
    blank.onclick = (event) => event.stopPropagation();
  `);
  for (const [selector, button, modifiers] of [
    ['#blank', 'left', 0],
    ['#kept', 'left', 0],
    ['#mail', 'left', 0],
    ['#plain', 'middle', 0],
    ['#plain', 'left', 2], // Control
  ] as const) {
    // The button goes down and up at the same place with a click count of 1; without both halves
    // the browser makes no click.
    const click = { ...(await middleOf(selector)), button, modifiers, clickCount: 1 };
    await devTools.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...click });
    await devTools.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...click });
  }
  expect(await run(`open('/script')`)).toBeNull();
  // This link is not part of the document, so its click passes no listener there, and its address
  // must be reported all the same.
  await run(`Object.assign(document.createElement('a'), { href: '/outside', target: '_blank' }).click()`);
  // Sorted, because the order of the reports is not what counts. Five clicks without the kept one
  // leave four addresses, with 'plain' twice for the middle button and Control; the two calls by
  // script make six.
  await expect
    .poll(() => newWindows.toSorted())
    .toEqual([
      'http://marrovek.localhost/outside',
      'http://marrovek.localhost/script',
      'https://example.org/blank',
      'https://example.org/plain',
      'https://example.org/plain',
      'mailto:ada@example.org',
    ]);
  // The page's handler found its click untouched, and no link has led the page itself away.
  expect(await run('[seen, location.pathname]')).toEqual([false, '/strict.html']);
  // Nothing in the page handles these files. Left to itself, a browser would open a dropped file
  // in place of the page or beside it, and the targets below would show that by its address.
  const files = [path.join(application.folder, 'bridge.js')];
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    const data = { items: [], files, dragOperationsMask: 1 };
    await devTools.send('Input.dispatchDragEvent', { type, x: 300, y: 300, data });
  }
  const { targetInfos } = await devTools.send('Target.getTargets');
  expect(targetInfos.filter(({ url }) => /example\.org|^file:/.test(url))).toEqual([]);
});

test('the page sees every key but the first press of a claimed one', async () => {
  const { page, devTools, run } = await openPage();
  const pressed: KeyPress[] = [];
  const bold = { key: 'b', control: true, shift: false, alt: false, meta: false };
  const off = claimKeys(page, [bold], (key) => pressed.push(key));
  // Records each key with ' again' for a repeat and '!' if something prevented it before. The
  // request at the end makes run wait for an answer, which gives the claim time to reach the page
  // before the first press.
  await run(`
    seen = [];
    onkeydown = (event) => seen.push(event.key + (event.repeat ? ' again' : '') + (event.defaultPrevented ? '!' : ''));
    desktop.request('echo')`);
  const press = (key: string, autoRepeat = false) =>
    devTools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, autoRepeat, modifiers: 2 });
  await press('b');
  await press('b', true);
  await press('n'); // the browser's own key for a new window
  // The first 'b' is missing here because it went to the claim. Its repeat and 'n' arrive without
  // '!', so nobody prevented them.
  expect(await run('seen')).toEqual(['b again', 'n']);
  await expect.poll(() => pressed).toEqual([bold]);
  off();
  // Another round trip, this time so that the end of the claim arrives before the next press.
  await run(`desktop.request('echo')`);
  await press('b');
  expect(await run('seen.at(-1)')).toBe('b');
});

test('a held key that repeats faster than the page can follow leaves answers their turn', async () => {
  const { devTools, run } = await openPage();
  // Every key keeps the page busy for 20 ms, so 200 of them take about four seconds. The first one
  // sends a request, and its promise resolves with the number of keys handled by then.
  await run(`
    handled = 0;
    answered = null;
    addEventListener('keydown', () => {
      for (const end = performance.now() + 20; performance.now() < end;);
      handled += 1;
      answered ??= desktop.request('echo').then(() => handled);
    })`);
  const key = { type: 'rawKeyDown', key: 'a', autoRepeat: true } as const;
  await Promise.all(Array.from({ length: 200 }, () => devTools.send('Input.dispatchKeyEvent', key)));
  // A count of 200 would mean that the answer had to wait until the last key was done.
  expect(await run('answered')).toBeLessThan(200);
});

test('letters that a program types faster than the page can follow leave answers their turn, and all arrive', async () => {
  const { devTools, run } = await openPage();
  await run(`
    handled = 0;
    answered = null;
    document.body.innerHTML = '<p contenteditable>';
    text = document.querySelector('p');
    text.focus();
    text.addEventListener('input', () => {
      for (const end = performance.now() + 20; performance.now() < end;);
      handled += 1;
      answered ??= desktop.request('echo').then(() => handled);
    })`);
  // 37 characters five times over make 185 letters, or about 3.7 seconds of work at 20 ms each.
  const typed = 'Words, (more) words and the last ones'.repeat(5);
  const keys = typed.split('').map((key) => ({ type: 'keyDown', key, text: key }) as const);
  await Promise.all(keys.map((key) => devTools.send('Input.dispatchKeyEvent', key)));
  // Compares the whole text, so a letter that is lost, doubled or out of place fails the test.
  await expect.poll(() => run('text.textContent')).toBe(typed);
  expect(await run('answered')).toBeLessThan(typed.length);
});

test('a page is not stopped while it handles keys, however many there are, but when its script does not end', async () => {
  const { devTools, run } = await openPage();
  // Has to come before watchPulse, which sets its interval at once. Only setInterval is replaced:
  // delay and the timeouts of other code go on in real time.
  vi.useFakeTimers({ toFake: ['setInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const stop = vi.fn();
  watchPulse(devTools, { onHang() {}, onStop: stop });
  // Five beats are just enough for a stop. From an answered question on, the first beat asks, the
  // second and third count to 2, and the fourth and fifth ask the browser and count to 3 and 4.
  // The real half second between them lets answers arrive.
  async function fiveBeats(): Promise<void> {
    for (let beat = 0; beat < 5; beat += 1) {
      await delay(500);
      vi.advanceTimersByTime(5000);
    }
  }
  await run(`
    handled = 0;
    addEventListener('keydown', () => {
      for (const end = performance.now() + 20; performance.now() < end;);
      handled += 1;
    })`);
  // They don't wait for each other.
  const key = { type: 'rawKeyDown', key: 'a' } as const;
  // 150 keys at 20 ms take three seconds, longer than the 2.5 seconds of the five beats. The page
  // is thus busy at each beat, and the calls of the input binding have to set the count back.
  const keys = Array.from({ length: 150 }, () => devTools.send('Input.dispatchKeyEvent', key));
  await fiveBeats();
  await Promise.all(keys);
  expect(await run('handled')).toBe(150);
  expect(stop).not.toHaveBeenCalled();

  // The expectation is attached at once, because the call fails while the beats are still running
  // and its rejection would otherwise go unhandled.
  const endless = expect(run('for (;;);')).rejects.toThrow();
  await fiveBeats();
  await endless;
  // onStop follows the answer to the command that ends the script, which may arrive after the
  // evaluation has failed.
  await vi.waitFor(() => expect(stop).toHaveBeenCalledOnce());
  // The same document still answers and has kept its globals: the script was ended, not the page.
  expect(await run('handled')).toBe(150);
});

test('a sound from an own scheme plays on from a later part', async () => {
  const { run } = await openPage();
  // At 176,400 bytes a second this is about 170 seconds of sound, so second 150 lies near byte
  // 26,460,000, far behind the start.
  const sound = silence(30_000_000);
  const asked: string[] = [];
  const off = session.serve('marrovek-local', ({ headers }) => {
    const range = headers.get('range') ?? '';
    // Takes the first number of the range: 'bytes=500-' gives 500. Without a range there is no
    // match, and Number(null) is 0, so the whole file goes out.
    const start = Number(/\d+/.exec(range));
    asked.push(range);
    return new Response(sound.subarray(start), {
      status: 206,
      headers: {
        'content-type': 'audio/wav',
        'content-range': `bytes ${start}-${sound.length - 1}/${sound.length}`,
        'cache-control': 'no-store',
      },
    });
  });
  // An error resolves the promise too, with its message, so that a failure shows up in the
  // comparison and doesn't leave the test hanging.
  expect(
    await run(`new Promise((resolve) => {
      const audio = new Audio('marrovek-local://file/TOKEN/silence.wav');
      audio.onerror = () => resolve(audio.error.message);
      audio.onloadedmetadata = () => { audio.currentTime = 150; };
      audio.onseeked = () => resolve(audio.currentTime);
    })`),
  ).toBe(150);
  // The jump must have led to a request of its own, not to reading on from the first one.
  expect(asked.length).toBeGreaterThan(1);
  off();
});

/** A WAV file, 176,400 bytes a second. */
function silence(length: number): Uint8Array<ArrayBuffer> {
  // Starts out as zeros, which are silence in 16-bit samples. Only the header of 44 bytes has to
  // be filled in.
  const file = new Uint8Array(length);
  const view = new DataView(file.buffer);
  const words = { RIFF: 0, 'WAVEfmt ': 8, data: 36 };
  for (const [word, at] of Object.entries(words)) file.set(new TextEncoder().encode(word), at);
  // All numbers are written with the low byte first. Some entries fill two fields of 16 bits at
  // once: 0x2_0001 puts 1 at byte 20 and 2 at byte 22. The two lengths count what follows them, so
  // a file of 1,000 bytes gets 992 and 956.
  for (const [at, value] of [
    [4, length - 8],
    [16, 16],
    [20, 0x2_0001], // two channels, plain samples
    [24, 44_100],
    [28, 176_400],
    [32, 0x10_0004],
    [40, length - 44],
  ] as const) {
    view.setUint32(at, value, true);
  }
  return file;
}
