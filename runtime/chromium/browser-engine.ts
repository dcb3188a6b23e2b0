import { startBrowser, type BrowserProcess, type BrowserSetup } from './browser-process.ts';
import { startController, type Controller } from './controller.ts';
import { evaluate, type DevToolsSession } from './devtools-connection.ts';
import { NOWHERE } from './page-server.ts';

/** A page of the browser, still blank: whoever asked for it prepares it before the first address is loaded. */
interface BlankPage {
  readonly targetId: string;
  readonly session: DevToolsSession;
  /** Asks nobody. */
  close(): Promise<void>;
}
export interface BlankWindow extends BlankPage {
  readonly windowId: number;
}

/** One life of the browser. When it ends, all its pages are gone and another engine takes its place. */
export interface BrowserEngine {
  readonly controller: Controller;
  /** Called as soon as the browser takes no more commands, before anybody else hears that its pages are gone. */
  onEnd(listener: () => void): void;
  /** The colours that the system prefers, as of the last window that was opened. */
  prefersDark(): boolean;
  /** The browser and all its processes. */
  processes(): Promise<readonly number[]>;
  /** Minimised, so that nothing is seen before there is something to see. */
  openWindow(): Promise<BlankWindow>;
  /** A page that no window shows. Nothing that it stores outlives it, and nobody shares it. */
  openHidden(): Promise<BlankPage>;
  close: BrowserProcess['close'];
  kill: BrowserProcess['kill'];
}

/** Completes as soon as the browser answers. Its controller, which later windows need, may still be starting. */
export async function startEngine(setup: BrowserSetup): Promise<BrowserEngine> {
  const browser = await startBrowser(setup);
  const { devTools } = browser;
  const root = devTools.browser;
  /** Windows that are being opened, by the address that names them; it shows nothing. */
  const openingWindows = new Map<string, (page: BlankPage) => void>();
  const hiddenPages = new Map<string, BlankPage>();
  let lastWindow = 0;
  let dark = false;

  root.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const { targetId, type, url } = targetInfo;
    const session = devTools.session(sessionId);
    // A paused target that is closed would block the page that opened it.
    session.send('Runtime.runIfWaitingForDebugger').catch(() => {});
    const close = async () => {
      await root.send('Target.closeTarget', { targetId }).catch(() => {}); // it may have gone by itself
    };
    // The first window may have been sent there, and be blank again, before this connection is heard.
    const name = url || NOWHERE;
    const take = openingWindows.get(name);
    if (take) {
      openingWindows.delete(name);
      take({ targetId, session, close });
    } else if (type === 'other') {
      hiddenPages.set(targetId, { targetId, session, close });
      session.on('closed', () => hiddenPages.delete(targetId));
    } else if (type === 'page' && !url.startsWith('devtools:')) {
      void close(); // nobody but this runtime opens windows
    }
  });
  const firstPage = awaitPage(NOWHERE);
  await root.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [
      { type: 'service_worker', exclude: true },
      { type: 'tab', exclude: true },
      { type: 'browser', exclude: true },
      {},
    ],
  });
  const controller = startController(browser, setup.profileFolder);

  function awaitPage(url: string): Promise<BlankPage> {
    return new Promise((resolve) => openingWindows.set(url, resolve));
  }

  /** The browser has opened it by itself, in sight. */
  async function hideFirstWindow(): Promise<BlankWindow> {
    const page = await firstPage;
    const [{ windowId }] = await Promise.all([
      root.send('Browser.getWindowForTarget', { targetId: page.targetId }),
      page.session.send('Page.stopLoading'),
    ]);
    await root.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } });
    await controller.installed;
    return { ...page, windowId };
  }

  async function createWindow(): Promise<BlankWindow> {
    const url = `about:blank#${++lastWindow}`;
    const page = awaitPage(url);
    const window = await controller.call<{ id: number }>('windows.create', {
      url,
      type: 'popup',
      state: 'minimized',
    });
    return { ...(await page), windowId: window.id };
  }

  let firstWindow: Promise<BlankWindow> | null = hideFirstWindow();
  firstWindow.catch(() => {}); // whoever wants it hears
  async function openWindow(): Promise<BlankWindow> {
    const opening = firstWindow ?? createWindow();
    firstWindow = null;
    const window = await opening;
    // Nobody waits for it: the page's process takes longer to start than the window.
    evaluate<boolean>(window.session, "matchMedia('(prefers-color-scheme: dark)').matches").then(
      (matches) => void (dark = matches),
      () => {}, // the window has gone
    );
    return window;
  }

  async function openHidden(): Promise<BlankPage> {
    const { browserContextId } = await root.send('Target.createBrowserContext', { disposeOnDetach: true });
    await root.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId });
    const { targetId } = await root.send('Target.createTarget', {
      url: 'about:blank',
      hidden: true,
      browserContextId,
    });
    const page = hiddenPages.get(targetId);
    if (!page) throw new Error('The browser has closed a hidden page before it could be used.');
    page.session.on('closed', () => {
      root.send('Target.disposeBrowserContext', { browserContextId }).catch(() => {});
    });
    return page;
  }

  async function processes(): Promise<readonly number[]> {
    const { processInfo } = await root.send('SystemInfo.getProcessInfo');
    return processInfo.map(({ id }) => id);
  }

  return Object.freeze({
    controller,
    onEnd: (listener: () => void) => void root.on('closed', listener),
    prefersDark: () => dark,
    processes,
    openWindow,
    openHidden,
    close: browser.close,
    kill: browser.kill,
  });
}
