import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { createEventSource } from '../event-source.ts';
import type { Source } from '../port.ts';
import type { BrowserProcess } from './browser-process.ts';
import { evaluate, type DevToolsSession } from './devtools-connection.ts';

/** A window as the browser's extensions see it. */
export interface BrowserWindowInfo {
  id: number;
  state: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
  left: number;
  top: number;
  width: number;
  height: number;
}
interface ControllerEvents {
  /** The window that has the keyboard; null when none of the browser's has it. */
  focus: number | null;
  bounds: BrowserWindowInfo;
  removed: number;
}

/** The runtime's own small extension: it opens windows without tabs and address bar, and moves them. */
export interface Controller extends Source<ControllerEvents> {
  /** Until then, the browser may end whatever its pages begin to load. */
  readonly installed: Promise<unknown>;
  /** Fails in a browser that does not take the extension. What is asked of it before waits. */
  readonly ready: Promise<unknown>;
  /** Calls a function of the browser's extension interface: `call('windows.update', id, { focused: true })`. */
  call<Answer>(name: string, ...values: readonly unknown[]): Promise<Answer>;
}

const MANIFEST = {
  manifest_version: 3,
  name: 'MarroVek windows',
  version: '1',
  permissions: ['tabs', 'privacy', 'system.display', 'declarativeNetRequest'],
  host_permissions: ['<all_urls>'],
  background: { service_worker: 'worker.js' },
  content_scripts: [
    {
      matches: ['<all_urls>'],
      all_frames: true,
      match_origin_as_fallback: true,
      run_at: 'document_start',
      js: ['frame.js'],
    },
  ],
};
/** Frames whose sandbox refuses scripts have none of the runtime's own, but the browser's menu would open there too. */
const FRAME = `if (window !== parent) addEventListener('contextmenu', (event) => event.preventDefault(), true);`;
const BINDING = 'report';
/** True once the worker's interface is there and its events are passed on. */
const WATCH = `globalThis.chrome?.windows !== undefined && (() => {
  chrome.windows.onFocusChanged.addListener((id) => report(JSON.stringify(['focus', id === -1 ? null : id])));
  chrome.windows.onBoundsChanged.addListener((window) => report(JSON.stringify(['bounds', window])));
  chrome.windows.onRemoved.addListener((id) => report(JSON.stringify(['removed', id])));
  // The browser's offers to store what is typed, or to translate, have no place in an application.
  for (const offer of ['passwordSavingEnabled', 'autofillAddressEnabled', 'autofillCreditCardEnabled',
    'translationServiceEnabled']) chrome.privacy.services[offer].set({ value: false });
  // Connecting ahead is no request: no rule and no policy would keep a page from telling a server's name what it shows.
  chrome.privacy.network.networkPredictionEnabled.set({ value: false });
  return true;
})()`;
const READY_MS = 10_000;
/** On a full disk, the worker of a new profile says nothing at all. */
const SILENCE_MS = 30_000;

export function startController({ devTools }: BrowserProcess, profileFolder: string): Controller {
  const events = createEventSource<ControllerEvents>();
  const folder = path.join(profileFolder, 'controller');
  writeExtension(folder);

  const install = () => devTools.browser.send('Extensions.loadUnpacked', { path: folder });
  const installed = install();
  const ready = Promise.race([connect(installed), failAfter(SILENCE_MS)]);
  let worker = ready;

  async function connect(extension: Promise<{ id: string }>): Promise<DevToolsSession> {
    const targetId = await findWorker((await extension).id);
    const { sessionId } = await devTools.browser.send('Target.attachToTarget', { targetId, flatten: true });
    const session = devTools.session(sessionId);
    session.on('Runtime.bindingCalled', ({ payload }) => {
      const [name, event]: [keyof ControllerEvents, never] = JSON.parse(payload);
      events.emit(name, event);
    });
    const watch = async () => {
      for (
        const deadline = performance.now() + READY_MS;
        !(await evaluate(session, WATCH));
        await pause(deadline)
      );
    };
    await Promise.all([session.send('Runtime.addBinding', { name: BINDING }), watch()]);
    return session;
  }

  async function findWorker(extension: string): Promise<string> {
    for (const deadline = performance.now() + READY_MS; ; await pause(deadline)) {
      const { targetInfos } = await devTools.browser.send('Target.getTargets', {
        filter: [{ type: 'service_worker' }],
      });
      const target = targetInfos.find(({ url }) => url.startsWith(`chrome-extension://${extension}/`));
      if (target) return target.targetId;
    }
  }

  async function call<Answer>(name: string, ...values: readonly unknown[]): Promise<Answer> {
    const last = await worker;
    // Its process can die alone; the windows stay.
    if (last.closed && !devTools.browser.closed) worker = connect(install()).catch(() => last);
    return evaluate(
      await worker,
      `chrome.${name}(${values.map((value) => JSON.stringify(value)).join(', ')})`,
    );
  }

  return Object.freeze({ on: events.on, installed, ready, call });
}

/** What is there from the last start stays: on a full disk, it could not be written again. */
function writeExtension(folder: string): void {
  const files = {
    'manifest.json': JSON.stringify(MANIFEST),
    'worker.js': '', // everything is evaluated from here
    'frame.js': FRAME,
  };
  mkdirSync(folder, { recursive: true });
  for (const [name, text] of Object.entries(files)) {
    const file = path.join(folder, name);
    if (!existsSync(file) || readFileSync(file, 'utf8') !== text) writeFileSync(file, text);
  }
}

/** The browser's number of what a window shows. */
export async function findTab(controller: Controller, windowId: number): Promise<number> {
  const [tab] = await controller.call<readonly { id: number }[]>('tabs.query', { windowId });
  if (!tab) throw new Error('The window has closed.');
  return tab.id;
}

async function pause(deadline: number): Promise<void> {
  if (performance.now() > deadline) throw notStarted();
  await delay(1);
}

async function failAfter(silenceMs: number): Promise<never> {
  await delay(silenceMs, undefined, { ref: false });
  throw notStarted();
}

const notStarted = () =>
  new Error('The browser does not start the extension that opens windows. The disk may be full.');
