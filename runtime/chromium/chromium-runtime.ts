/*
 * Joins the services for windows, pages, views and sessions into one runtime, whose state lives in
 * the variables of a single closure. The application identifies itself, may claim the instance,
 * and then starts the engine. From then on it can open pages, even before a browser is there.
 * `begin` takes over each browser that runs, the first as well as a replacement, and shows the
 * windows known at that time in it. Maps lead from the objects that the application holds to the
 * inner ones that do the work. Quitting goes through the application's life to `endProcess`.
 */
import path from 'node:path';
import { createApplicationLife } from '../application-life.ts';
import { createJoinedPorts } from '../joined-ports.ts';
import { createRuntimeFacts, isPackaged } from '../node/facts.ts';
import { createHosts } from '../node/hosts.ts';
import { createInstanceClaim, type InstanceClaim } from '../node/instance-claim.ts';
import { createNativePicker } from '../node/native-picker.ts';
import { readPicture } from '../node/pictures.ts';
import { quitOnSignals } from '../node/process-signals.ts';
import { createProcessUsage } from '../node/process-usage.ts';
import { createSecretBox } from '../node/secret-box.ts';
import { showStopBox } from '../node/stop-box.ts';
import { createSystemOpener } from '../node/system-opener.ts';
import { readTestRun } from '../node/test-run.ts';
import { watchWake } from '../node/wake-watch.ts';
import type {
  AppWindow,
  ChildView,
  DesktopRuntime,
  EngineSetup,
  MessageBox,
  Page,
  PageOptions,
  RuntimeEvents,
  Wire,
  WindowOptions,
} from '../port.ts';
import { RUNTIME_CHANNELS } from '../socket-messages.ts';
import type { BrowserEngine } from './browser-engine.ts';
import type { BrowserSetup } from './browser-process.ts';
import { createBrowserPage, type BrowserPage, type ChosenColorMode } from './browser-page.ts';
import { createBrowserWindow, type BrowserWindow } from './browser-window.ts';
import { createChildView, type OwnView } from './child-view.ts';
import { createKeyClaims } from './claimed-keys.ts';
import { createDocumentLinks } from './document-links.ts';
import { BrowserError, findBrowser } from './find-browser.ts';
import { createLastingStorage } from './lasting-storage.ts';
import { startLastingEngine, type LastingEngine } from './lasting-engine.ts';
import { showMessageBox } from './message-box.ts';
import { serveNativePaths } from './native-paths.ts';
import { PAGE_HOST, startPageServer, type PageServer } from './page-server.ts';
import { createDeathCount } from './repeated-deaths.ts';
import { createWebSessions, type WebSessions } from './web-session.ts';
import { openSharedItems, type SharedItems } from './shared-items.ts';
import { followFocus } from './window-focus.ts';

/** The desktop, with the windows of an installed Chromium. */
export function createChromiumRuntime({ applicationFolder }: { applicationFolder: string }): DesktopRuntime {
  // A packaged application gets no test run, so whatever depends on it below keeps its ordinary
  // form.
  const testRun = isPackaged(applicationFolder) ? null : readTestRun();
  const life = createApplicationLife(() => void endProcess());
  const links = createDocumentLinks();
  const claimKeys = createKeyClaims(links);
  const hosts = createHosts();
  const pickFiles = createNativePicker(testRun);
  // The keys are what the application holds, the values the inner sides with more abilities.
  // Entries go when the page or window does, so a lookup that fails means that it is gone.
  const pages = new Map<Page, BrowserPage>();
  const windows = new Map<AppWindow, BrowserWindow>();
  const views = new Map<ChildView, OwnView>();
  // Read when the instance is claimed and when the engine starts, so `identify` has to come before
  // both. A change after that no longer moves the browser's profile.
  let identity = { name: 'MarroVek', dataFolder: '', applicationId: '' };
  let colorMode: ChosenColorMode = 'system';
  let icon: string | undefined;
  let claim: InstanceClaim | null = null;
  let sessions: WebSessions | null = null;
  let sharedItems: SharedItems | null = null;
  let server: PageServer | null = null;
  let engine: LastingEngine | null = null;
  // `engine` outlasts single browsers, while this is the one that runs now. It is null before the
  // first and from the end of one until the next begins.
  let running: BrowserEngine | null = null;

  async function start(setup: EngineSetup): Promise<void> {
    // First, so that the application can go on with its own setup while the browser starts.
    const ownSessions = createWebSessions(setup.schemes.map(({ name }) => name));
    sessions = ownSessions;
    const profileFolder = path.join(identity.dataFolder, 'browser');
    sharedItems = openSharedItems(profileFolder);
    // Being async, it turns an error from findBrowser into a rejection that the engine receives,
    // instead of one thrown out of `start`.
    const prepare = async (): Promise<BrowserSetup> => {
      const program = findBrowser();
      server = await startPageServer({ ...setup, sessions: ownSessions, links });
      return {
        program,
        profileFolder,
        hostRules: server.hostRules,
        headless: testRun?.headless ?? false,
        switches: [...(testRun ? ['--remote-debugging-port=0'] : []), ...setup.switches],
      };
    };
    engine = startLastingEngine(prepare(), { begin, giveUp });
    quitOnSignals(life.quit);
    watchWake(() => life.events.emit('resumed', undefined));
    await engine.current().catch(giveUp);
  }

  function begin(next: BrowserEngine): void {
    // Set before any window is shown, because showWindow compares it with its own browser to judge
    // a failure.
    running = next;
    sharedItems?.browserBegins();
    next.onEnd(() => void (running = null));
    next.controller.on('bounds', (info) => findShown(info.id)?.boundsChanged(info));
    const stopFollowing = followFocus(next.controller, (focused) => {
      const window = focused === null ? undefined : findShown(focused);
      // The others lose the focus before the new one gets it, so two windows never count as
      // focused at once. With no window found, be it that none has the focus or that the number is
      // unknown here, all of them lose it.
      for (const other of windows.values()) if (other !== window) other.focusChanged(false);
      window?.focusChanged(true);
    });
    next.onEnd(stopFollowing);
    // Not awaited, so a slow window doesn't hold up the others. Each handles its own errors.
    for (const window of windows.values()) void showWindow(window, next);
  }

  /** Without a browser there is nothing to show, and nothing that the application could do about it. */
  function giveUp(error: unknown): never {
    const reason = error instanceof Error ? error.message : String(error);
    // A BrowserError already carries a text for the user. Other errors get a sentence in front
    // that says what the trouble means.
    const text = error instanceof BrowserError ? reason : `The windows can’t be shown: ${reason}`;
    runtime.dialogs.stop(identity.name, text);
    return process.exit(1);
  }

  /** A window that was there when the last browser died gets its page again. */
  async function showWindow(window: BrowserWindow, next: BrowserEngine): Promise<void> {
    // Noted before the window opens in the new browser. A window that has loaded nothing so far
    // has no address and is just opened.
    const address = window.page.loads.address();
    try {
      await window.open(next);
      if (address !== '') await window.page.page.load(address);
    } catch (error) {
      // If the browser has died meanwhile, `begin` shows the window again in the next one, and a
      // closed window needs nothing. Only a failure in a living browser is worth a line.
      if (running === next && !window.window.closed) console.error('A window could not be shown:', error);
    }
  }

  function findShown(windowId: number): BrowserWindow | undefined {
    // A window that has not been shown yet has no shell and so matches no number.
    return [...windows.values()].find(({ shell }) => shell?.windowId === windowId);
  }

  function createPage(options: PageOptions, prepareLoad?: (address: string) => Promise<void>): BrowserPage {
    if (sessions === null) throw new Error('The engine has not been started.');
    // The color mode is passed as a function, so that pages see later changes and not the mode at
    // the time they were made.
    const world = { applicationFolder, links, sessions, claimKeys, colorMode: () => colorMode };
    const page = createBrowserPage(options, world, prepareLoad);
    pages.set(page.page, page);
    page.page.on('destroyed', () => pages.delete(page.page));
    return page;
  }

  function openWindow(options: WindowOptions): AppWindow {
    // The last icon given is kept for windows without one and for message boxes.
    icon = options.icon ?? icon;
    if (sharedItems === null) throw new Error('The engine has not been started.');
    const window = createBrowserWindow(options, {
      page: createPage(options),
      life,
      storage: createLastingStorage(sharedItems),
      addView: (view) => views.get(view)?.addTo(window),
      removeView: (view) => views.get(view)?.remove(),
    });
    windows.set(window.window, window);
    reloadAfterCrash(window.page);
    window.window.on('closed', () => windows.delete(window.window));
    // Without a browser the window just stays in the map, and `begin` shows it when one runs.
    if (running !== null) void showWindow(window, running);
    return window.window;
  }

  /** The browser's own page about the crash is for those who meet it again and again. */
  function reloadAfterCrash({ page, loads }: BrowserPage): void {
    const crashesTooOften = createDeathCount();
    async function comeBack(): Promise<void> {
      // Asked before each attempt, so the retry in the catch below is bound by it as well.
      if (crashesTooOften()) return;
      try {
        await page.load(loads.address());
      } catch (error) {
        console.error('A page did not come back:', error);
        // Whoever goes on typing presses the button on the browser's page. That ends this load, and is refused itself.
        if (!page.destroyed && !loads.isLoading()) await comeBack();
      }
    }
    page.on('crashed', ({ reason }) => {
      // Other reasons bring no reload from here. A window that outlives its whole browser gets its
      // page back through showWindow.
      if (reason === 'crashed') void comeBack();
    });
  }

  function openView(options: PageOptions): ChildView {
    // `own` is assigned only on the next line. This works because the function runs at a load and
    // not while the page is made; calling it earlier would throw.
    const page = createPage(options, (address) => own.prepareLoad(address));
    const own = createChildView(page, currentEngine);
    views.set(own.view, own);
    page.page.on('destroyed', () => views.delete(own.view));
    return own.view;
  }

  async function currentEngine(): Promise<BrowserEngine> {
    if (engine === null) throw new Error('The engine has not been started.');
    return engine.current();
  }

  async function ask(box: MessageBox, owner: AppWindow | null = null): Promise<number> {
    // A box that was open when its browser died is asked again in the next one, so the caller gets
    // an answer all the same.
    for (;;) {
      const shown = await currentEngine();
      // Looked up anew in each round, because the window may have been opened in another browser
      // since the last.
      const shell = (owner && windows.get(owner)?.shell) ?? null;
      const setup = { applicationFolder, icon, dark: runtime.colorMode(), owner: shell };
      const answer = await showMessageBox(shown, box, setup).catch((error: unknown) => {
        // While the same browser still runs, the error is the box's own and goes to the caller.
        // Otherwise null starts another round.
        if (running === shown) throw error;
        return null;
      });
      if (answer !== null) return answer;
    }
  }

  async function endProcess(): Promise<void> {
    claim?.close();
    await sharedItems?.close();
    // The shared items are closed before the browser is, and forgotten only if the engine answers
    // its closing with true. The server goes last, as pages may need it until the browser has
    // ended. Parts that were never started are passed over.
    if (await engine?.close()) sharedItems?.forget();
    await server?.close();
    process.exit(0);
  }

  links.requests.on(RUNTIME_CHANNELS.bridgeFailed, ({ page }, failure) => {
    // A report from a page that is already gone is dropped.
    pages.get(page)?.events.emit('bridge-failed', failure as { message: string; stack: string });
  });
  serveNativePaths(links, (page) => {
    const own = pages.get(page);
    if (!own) throw new Error('The page is gone.');
    return own.context();
  });

  const runtime: DesktopRuntime = Object.freeze({
    on<Name extends keyof RuntimeEvents>(name: Name, listener: (event: RuntimeEvents[Name]) => void) {
      const off = life.events.on(name, listener);
      // The claim learns where to deliver launches only once somebody listens. It has to exist by
      // then, so claimInstance comes before this listener.
      if (name === 'second-launch') claim?.deliverTo((launch) => life.events.emit('second-launch', launch));
      return off;
    },
    facts: createRuntimeFacts({ applicationFolder, testRun }),
    secrets: createSecretBox(() => identity.applicationId, testRun),
    dialogs: Object.freeze({
      ask,
      pick: pickFiles,
      stop: (title: string, text: string) => showStopBox(title, text, testRun),
    }),
    system: createSystemOpener(testRun),
    requests: links.requests,
    extras: {},
    identify: (next: typeof identity) => void (identity = next),
    claimInstance(handOver: Wire) {
      claim = createInstanceClaim(identity.dataFolder);
      return claim.claim(handOver);
    },
    start,
    pageAddress: (file: string) => new URL(file, `http://${PAGE_HOST}/`).href,
    session(name: string) {
      if (sessions === null) throw new Error('The engine has not been started.');
      return sessions.session(name);
    },
    openWindow,
    openView,
    windows: () => [...windows.keys()],
    windowOf: (page: Page) => [...windows.keys()].find((window) => window.page === page) ?? null,
    findPage: (id: number) => [...pages.keys()].find((page) => page.id === id) ?? null,
    startHost: hosts.start,
    joinedPorts: createJoinedPorts,
    usage: createProcessUsage(async () => {
      // With no browser the answer is undefined, with one that fails to answer an empty list. Both
      // count as no processes, and the usage of the others is still told.
      const ofBrowser = await running?.processes().catch(() => []); // it may be ending
      return [process.pid, ...hosts.pids(), ...(ofBrowser ?? [])];
    }),
    // Without a mode it only answers whether the colors are dark. 'system' follows the browser and
    // counts as light while none runs.
    colorMode(mode?: ChosenColorMode) {
      if (mode !== undefined && mode !== colorMode) {
        // Assigned before the pages are told, because they read the mode back through the function
        // given to them in createPage.
        colorMode = mode;
        for (const page of pages.values()) page.takeColors();
      }
      return colorMode === 'system' ? (running?.prefersDark() ?? false) : colorMode === 'dark';
    },
    readPicture,
    quit: life.quit,
  });
  return runtime;
}
