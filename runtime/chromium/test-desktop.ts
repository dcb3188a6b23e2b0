/*
 * Builds a small application in a temporary folder and runs it in a real Chromium, so that tests
 * can act on it as a page or its user would. `createTestApplication` comes first, and its folder
 * goes to `startTestDesktop`. Each opened page gets a debugging client of its own over a
 * WebSocket, which evaluates calls to the functions that the test page defines. Arguments and
 * results travel as JSON text, with byte arrays packed as base64 on one side and unpacked on the
 * other.
 */
import { globSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { build } from 'esbuild';
import { WebSocket } from 'ws';
import type { Rect, Wire } from '../port.ts';
import type { TestDesktop, TestPage } from '../test-runtime-cases.ts';
import { createChromiumRuntime } from './chromium-runtime.ts';

/**
 * The bridge of the test page. Tests reach it from the page's own world, through a second debugging client that
 * the runtime does not know of: what they do there, a page or its user could do.
 */
const BRIDGE = `defineBridge((kit) => {
  kit.send('test:started', kit.arguments);
  const news = [];
  let port;
  const heard = [];
  kit.on('news', (payload) => news.push(payload));
  kit.on('port', (_payload, [received]) => {
    port = received;
    port.addEventListener('message', ({ data }) => heard.push(data));
    port.addEventListener('close', () => heard.push('closed'));
  });
  kit.publish('desktop', {
    request: kit.request,
    send: kit.send,
    news: () => news,
    start: () => port.start(),
    post: (message) => port.postMessage(message),
    close: () => port.close(),
    heard: () => heard,
  });
});`;

/**
 * `call` hands failures back as data instead of throwing, so that the `code` of an error survives
 * the way to the test along with its message. `bridgeAtFirstScript` is taken while the first
 * script of the page runs, and tells whether the bridge was there by then. `pack` and `unpack`
 * must keep to the same `$bytes` form as their namesakes at the end of the module.
 */
const PAGE = `<!doctype html><title>Test page</title><script>
  const bridgeAtFirstScript = typeof desktop;
  const pack = (key, value) => value instanceof Uint8Array ? { $bytes: value.toBase64() } : value;
  const unpack = (key, value) => value?.$bytes === undefined ? value : Uint8Array.fromBase64(value.$bytes);
  async function call(name, values) {
    try {
      return JSON.stringify({ value: await desktop[name](...JSON.parse(values, unpack)) }, pack);
    } catch ({ message, code }) {
      return JSON.stringify({ failure: { message, code } });
    }
  }
  async function requestFromSubFrame(channel) {
    const frame = document.body.appendChild(document.createElement('iframe'));
    frame.src = location.href;
    await new Promise((resolve) => frame.addEventListener('load', resolve));
    return frame.contentWindow.desktop.request(channel);
  }
  async function readStart(address) {
    const reader = (await fetch(address)).body.getReader();
    const { value } = await reader.read();
    await reader.cancel();
    return new TextDecoder().decode(value);
  }
  function showPicture(address) {
    const picture = new Image();
    picture.src = address;
    return picture.decode().then(() => true, () => false);
  }
  function followLink(file) {
    const link = document.createElement('a');
    link.href = file;
    link.click();
  }
</script><body>Test page`;

/**
 * Taken once, when the module loads: `startTestDesktop` points TMPDIR at the application's folder,
 * and an application created after that would otherwise land inside an earlier one.
 */
const TEMPORARY_FOLDER = tmpdir();

/** An application folder that holds nothing but the runtime's page scripts and the test page. */
export async function createTestApplication(): Promise<{ folder: string; remove(): void }> {
  const folder = mkdtempSync(path.join(TEMPORARY_FOLDER, 'marrovek-runtime-'));
  mkdirSync(path.join(folder, 'dist'));
  writeFileSync(path.join(folder, 'package.json'), JSON.stringify({ version: '1.0.0' }));
  writeFileSync(path.join(folder, 'bridge.js'), BRIDGE);
  for (const name of ['index', 'second']) writeFileSync(path.join(folder, 'dist', `${name}.html`), PAGE);
  // Bundles each script from its source into one that needs no imports, such as
  // `out/page/worker.js`.
  await build({
    entryPoints: ['page-world', 'bridge-world', 'worker', 'message-box', 'pointer'].map((name) =>
      path.join(import.meta.dirname, `../page/${name}.ts`),
    ),
    bundle: true,
    format: 'iife',
    outdir: path.join(folder, 'out/page'),
  });
  // Processes that are just ending may still write here, and Node then tries the removal again, up
  // to five times.
  return { folder, remove: () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }) };
}

interface RealTestPage extends TestPage {
  /** Evaluates in the page's own world, and waits for a promise. */
  run<Value>(expression: string): Promise<Value>;
  /** The user presses and releases the left button there. */
  click(x: number, y: number): Promise<void>;
  wheel(x: number, y: number, deltaY: number): Promise<void>;
  /** Reaches whatever has the keyboard. */
  type(text: string): Promise<void>;
  /** The user moves the window there, and gives it this size. */
  drag(area: Rect): Promise<void>;
}
export interface RealDesktop extends TestDesktop {
  open(): Promise<RealTestPage>;
  /** The ids of all the browser's processes, its own first. */
  browserProcesses(): Promise<readonly number[]>;
}

/**
 * Counts for the whole module, so that no two pages get the same address, not even on different
 * desktops: the first is `index.html?1`, the next `index.html?2`.
 */
let lastPage = 0;

/** The test application, started without a screen. Whatever is killed in it leaves nothing outside the folder. */
export async function startTestDesktop(folder: string): Promise<RealDesktop> {
  // Has to happen before the browser starts, because a child process inherits the environment as
  // it is then. The values stay set for the rest of this process.
  Object.assign(process.env, { MARROVEK_TEST_FOLDER: folder, TMPDIR: folder, XDG_RUNTIME_DIR: folder });
  const runtime = createChromiumRuntime({ applicationFolder: folder });
  runtime.identify({ name: 'Test', dataFolder: path.join(folder, 'data/test'), applicationId: 'test' });
  await runtime.claimInstance(null);
  await runtime.start({
    pageFolder: path.join(folder, 'dist'),
    schemes: [{ name: 'marrovek-local', crossOrigin: true, streaming: true }],
    switches: [],
  });

  // Chromium writes this file when its debugging port is open: the port on the first line, the
  // path of the browser's own socket on the second. Without such a file the read throws.
  const openPort = () => {
    const [file = ''] = globSync(path.join(folder, 'data/test/*/DevToolsActivePort'));
    return readFileSync(file, 'utf8').split('\n');
  };

  async function open(): Promise<RealTestPage> {
    const window = runtime.openWindow({
      session: 'default',
      bridge: path.join(folder, 'bridge.js'),
      size: { width: 800, height: 600 },
      minimumSize: { width: 300, height: 200 },
      title: 'Test page',
      background: '#ffffff',
      titleBar: 'system',
    });
    const { page } = window;
    // The address tells the second client which page this is.
    const address = `${runtime.pageAddress('index.html')}?${++lastPage}`;
    await page.load(address);
    const [port] = openPort();
    // Asked only after the page has loaded, since the list gives each target under its present
    // address, and the numbered one must be in it.
    const list = await fetch(`http://127.0.0.1:${port}/json/list`);
    const targets = (await list.json()) as { url: string; webSocketDebuggerUrl: string }[];
    const client = await connect(targets.find(({ url }) => url === address)!.webSocketDebuggerUrl);

    // The result comes back as a copy by value, so only what JSON can hold gets through. What the
    // expression throws is thrown again here, with the description if it was an Error and the
    // protocol's short text otherwise.
    async function run<Value>(expression: string): Promise<Value> {
      const parameters = { expression, awaitPromise: true, returnByValue: true };
      const { result, exceptionDetails } = await client('Runtime.evaluate', parameters);
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value;
    }
    async function call(name: string, ...values: readonly Wire[]): Promise<Wire> {
      // Stringified twice: once to turn the values into text, and once more to make that text a
      // string literal within the expression. The values "news" and 1 become `["news",1]`, and
      // then a quoted literal that the page's `call` parses again.
      const answer = await run<string>(`call('${name}', ${JSON.stringify(JSON.stringify(values, pack))})`);
      // A bridge function that returns nothing answers with `{}`, which leaves both of these
      // undefined.
      const { value, failure } = JSON.parse(answer, unpack);
      // Rebuilds the error with the page's message and copies `code` onto it, so that tests can
      // compare both.
      if (failure) throw Object.assign(new Error(failure.message), failure);
      return value;
    }
    return {
      window,
      page,
      run,
      async click(x, y) {
        // One after the other, as a hand would do it. Without the click count the page would see
        // the press and the release, but no click.
        for (const type of ['mousePressed', 'mouseReleased'])
          await client('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
      },
      async wheel(x, y, deltaY) {
        await client('Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX: 0, deltaY });
      },
      async type(text) {
        // Goes by whole characters, so an emoji is one key and not two halves. The `text` is what
        // makes a key write something.
        for (const key of text) {
          await client('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key });
          await client('Input.dispatchKeyEvent', { type: 'keyUp', key });
        }
      },
      async drag({ x: left, y: top, width, height }) {
        // Names no target, so the browser answers for the page that this client is connected to.
        const { windowId } = await client('Browser.getWindowForTarget');
        await client('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } });
      },
      // Does not wait for the page to go. The socket may close before the answer arrives, which
      // rejects the call, and that is expected here.
      close: async () => void client('Page.close').catch(() => {}),
      followLink: (file) => run(`followLink(${JSON.stringify(file)})`),
      request: (channel, ...payload) => call('request', channel, ...payload),
      requestFromSubFrame: (channel) => run(`requestFromSubFrame('${channel}')`),
      send: (channel, payload) => call('send', channel, payload),
      news: async () => (await call('news')) as readonly Wire[],
      port: {
        start: () => call('start'),
        post: (message) => call('post', message),
        close: () => call('close'),
        heard: async () => (await call('heard')) as readonly Wire[],
      },
      showPicture: (own) => run(`showPicture(${JSON.stringify(own)})`),
      readStart: (own) => run(`readStart(${JSON.stringify(own)})`),
    };
  }

  async function browserProcesses(): Promise<readonly number[]> {
    const [port, place] = openPort();
    // This is the socket of the browser itself and not of a page; the process list is asked for
    // there.
    const client = await connect(`ws://127.0.0.1:${port}${place}`);
    const { processInfo }: { processInfo: { type: string; id: number }[] } =
      await client('SystemInfo.getProcessInfo');
    const browserFirst = processInfo.toSorted((one) => (one.type === 'browser' ? -1 : 1));
    return browserFirst.map(({ id }) => id);
  }

  return { runtime, bridge: path.join(folder, 'bridge.js'), open, browserProcesses };
}

// oxlint-disable-next-line typescript/no-explicit-any -- the answers of the debugging protocol
type Client = (method: string, parameters?: object) => Promise<any>;

/**
 * Opens one debugging connection and returns a function that sends commands over it. Every command
 * gets a number, and its answer is matched by that, so several can be under way at once. Events of
 * the protocol carry no number, find no call and are dropped.
 */
async function connect(address: string): Promise<Client> {
  const socket = new WebSocket(address);
  const calls = new Map<number, PromiseWithResolvers<unknown>>();
  let lastCall = 0;
  socket.on('message', (text: Buffer) => {
    const { id, result, error } = JSON.parse(text.toString());
    if (error) calls.get(id)?.reject(new Error(error.message));
    else calls.get(id)?.resolve(result);
  });
  // Without this, a call whose page closes before answering would wait for ever. Calls that are
  // already settled are still in the map, but rejecting them again changes nothing.
  socket.on('close', () => {
    for (const { reject } of calls.values()) reject(new Error('The page is gone.'));
  });
  // Nothing can be sent before the socket is open, so the caller gets its function only then, or
  // the error if the connection fails.
  await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject));
  return (method, params = {}) => {
    const call = Promise.withResolvers<unknown>();
    calls.set(++lastCall, call);
    socket.send(JSON.stringify({ id: lastCall, method, params }));
    return call.promise;
  };
}

/**
 * For `JSON.stringify`: the bytes 1 and 2 become `{"$bytes":"AQI="}`, and everything else stays as
 * it is.
 */
function pack(_key: string, value: unknown): unknown {
  return value instanceof Uint8Array ? { $bytes: Buffer.from(value).toString('base64') } : value;
}

/**
 * The reverse of `pack`, for `JSON.parse`. It makes a plain Uint8Array of the Buffer, since strict
 * comparisons in tests tell the two apart. Null has no `$bytes` and passes through.
 */
function unpack(_key: string, value: { $bytes?: string } | null): unknown {
  return value?.$bytes === undefined ? value : Uint8Array.from(Buffer.from(value.$bytes, 'base64'));
}
