/*
 * Joins fake pages, windows, views, sessions and hosts into one runtime. Maps keyed by the object
 * that the application holds lead a test to the side it can control. Opening a window or a view
 * first makes a page, which needs a started engine and finds its session by name. Both sides share
 * the variables of one closure, so what a test sets is what the application reads next. The
 * identity has to come before the claim, and the engine can start only once.
 */
import path from 'node:path';
import { createApplicationLife } from '../application-life.ts';
import { createRequestChannels } from '../chromium/request-channels.ts';
import { createJoinedPorts } from '../joined-ports.ts';
import type {
  AppWindow,
  ChildView,
  DesktopRuntime,
  EngineSetup,
  HostOptions,
  HostProcess,
  Page,
  PageOptions,
  PlatformExtras,
  RuntimeFacts,
  SecretBox,
  SystemOpener,
  Wire,
  WindowOptions,
} from '../port.ts';
import { createFakeDialogs, type FakeDialogs } from './fake-dialogs.ts';
import { createFakeHost, type FakeHost } from './fake-host.ts';
import { createFakePage, type FakePage } from './fake-page.ts';
import { createFakeSession, type FakeSession } from './fake-session.ts';
import { createFakeView, createFakeWindow, type FakeWindow, type Focus } from './fake-window.ts';
import { copyWire } from './process-border.ts';

export interface FakeOptions {
  /** Parent of the application, data and Documents folders; nothing can be written without it. */
  folder?: string;
  packaged?: boolean;
  version?: string;
  languages?: readonly string[];
  extras?: PlatformExtras;
  /** "basic_text" protects nothing; null when the system has no secret store. */
  secretStore?: string | null;
  /** The engine runs from the beginning, for modules that do not start it themselves. */
  started?: boolean;
  /** The scripts of every page, called when the page is made. */
  runPage?: (page: FakePage) => void;
}

/**
 * The desktop in memory. `runtime` is what the application sees; everything else is what a test does in place of
 * the user, the pages, the host processes and the system.
 *
 *     const fake = createFakeRuntime();
 *     registerGreetings(fake.runtime.requests);
 *     const page = await fake.openPage();
 *     expect(await page.request('greeting:say', 'Ada')).toBe('Hello Ada');
 */
export interface FakeRuntime {
  readonly runtime: DesktopRuntime;
  /** A window with a loaded page; the application's own page unless another address is given. */
  openPage(address?: string): Promise<FakePage>;
  /** The page's own side. */
  inside(page: Page): FakePage;
  /** What the user sees of a window and does with its frame. */
  outside(window: AppWindow): FakeWindow;
  isShown(view: ChildView): boolean;
  /** What the pages of a session may do and reach. */
  sessionOf(name: string): FakeSession;
  /**
   * Hosts in the order they were started; the list grows as the application starts more.
   */
  readonly hosts: readonly FakeHost[];
  insideHost(host: HostProcess): FakeHost;
  readonly user: FakeDialogs;

  /** What was handed to the system's own programs, oldest first. */
  readonly opened: readonly { kind: 'address' | 'path' | 'reveal'; target: string }[];
  /** The system refuses the next address or path with this text. */
  refuseNextOpening(reason: string): void;
  launchAgain(launch: { handOver?: Wire; argv?: readonly string[]; folder?: string }): void;
  activate(): void;
  resume(): void;
  setLanguages(languages: readonly string[]): void;
  /** The colour mode that the system prefers. */
  setSystemDark(dark: boolean): void;
  /** What the system's resolver knows. */
  readonly addressesOfHosts: Map<string, readonly string[]>;
  /** What `usage` answers. */
  usage: ReturnType<DesktopRuntime['usage']>;

  /**
   * Null until the application has called `identify`.
   */
  readonly identity: Parameters<DesktopRuntime['identify']>[0] | null;
  readonly engine: EngineSetup | null;
  /** The exit code, once the application has ended. */
  readonly exitCode: number | null;
}

const PAGE_ORIGIN = 'http://marrovek.localhost/';

export function createFakeRuntime(options: FakeOptions = {}): FakeRuntime {
  // On Linux and macOS `/dev/null` is not a directory, so creating anything below it fails instead
  // of leaving files behind.
  const folder = options.folder ?? '/dev/null/no-folder-given';
  // `exitCode` is declared further down, so this callback may run only after the whole runtime has
  // been set up.
  const life = createApplicationLife(() => void (exitCode = 0));
  const requests = createRequestChannels();
  const user = createFakeDialogs();
  const focus: Focus = { current: null };
  const sessions = new Map<string, FakeSession>();
  // Destroyed pages stay in the map because ids come from its size. With three pages the next id
  // is 4; had one been removed, id 3 would be given out twice.
  const pages = new Map<Page, FakePage>();
  const windows = new Map<AppWindow, FakeWindow>();
  const views = new Map<ChildView, () => boolean>();
  const hosts: FakeHost[] = [];
  const opened: { kind: 'address' | 'path' | 'reveal'; target: string }[] = [];
  const addressesOfHosts = new Map<string, readonly string[]>();
  let languages = options.languages ?? ['en-US'];
  let identity: FakeRuntime['identity'] = null;
  let claimed = false;
  let engine: EngineSetup | null = options.started
    ? { pageFolder: path.join(folder, 'application/dist'), schemes: [], switches: [] }
    : null;
  let exitCode: number | null = null;
  let openingRefusal: string | null = null;
  let colorMode: 'system' | 'light' | 'dark' = 'system';
  let systemDark = false;

  const facts: RuntimeFacts = Object.freeze({
    packaged: options.packaged ?? false,
    version: options.version ?? '0.0.0',
    scriptProgram: process.execPath,
    scriptSwitch: null,
    folders: {
      application: path.join(folder, 'application'),
      resources: path.join(folder, 'application'),
      applicationData: path.join(folder, 'data'),
      documents: path.join(folder, 'documents'),
    },
    // A function, because the facts are frozen while `setLanguages` may replace the list at any
    // time.
    languages: () => languages,
  });

  // Reading the refusal also clears it, so it stops one attempt and the next goes through.
  // `reveal` does not ask for it and leaves it waiting.
  function takeRefusal(): string | null {
    const reason = openingRefusal;
    openingRefusal = null;
    return reason;
  }
  // A refused address or path rejects before it is recorded, so `opened` holds only what got
  // through.
  const system: SystemOpener = Object.freeze({
    async openAddress(target: string) {
      const refusal = takeRefusal();
      if (refusal !== null) throw new Error(refusal);
      opened.push({ kind: 'address', target });
    },
    async openPath(target: string) {
      const refusal = takeRefusal();
      if (refusal !== null) throw new Error(refusal);
      opened.push({ kind: 'path', target });
    },
    reveal: (target: string) => void opened.push({ kind: 'reveal', target }),
  });

  // Makes the session on first use and returns the same one for the same name afterwards. It does
  // not ask for a started engine, so a test can prepare a session early, while `runtime.session`
  // throws until the start.
  function sessionOf(name: string): FakeSession {
    const found = sessions.get(name) ?? createFakeSession(resolve);
    sessions.set(name, found);
    return found;
  }
  // Looks into the map at each call, so hosts that a test adds later are found at once. The error
  // becomes a rejection in the session's async `resolveHost`.
  function resolve(host: string): readonly string[] {
    const addresses = addressesOfHosts.get(host);
    if (!addresses) throw new Error(`The system does not know the host ${host}.`);
    return addresses;
  }

  function assertStarted(): void {
    if (!engine) throw new Error('The engine has not been started.');
  }

  // The page is registered before `runPage` is called, so its scripts can already be looked up by
  // page or id. Its window does not exist yet at that moment: `windowOf` still answers null there,
  // and listeners added by `runPage` come before the window's own.
  function createPage(pageOptions: PageOptions): FakePage {
    assertStarted();
    const session = sessionOf(pageOptions.session);
    const page = createFakePage(pageOptions, { id: pages.size + 1, session, requests });
    pages.set(page.page, page);
    options.runPage?.(page);
    return page;
  }

  const runtime: DesktopRuntime = Object.freeze({
    on: life.events.on,
    facts,
    secrets: createFakeSecrets(options.secretStore === undefined ? 'gnome_libsecret' : options.secretStore),
    dialogs: user.dialogs,
    system,
    requests: requests.requests,
    extras: options.extras ?? {},
    // Checks the claim and not an earlier identity, so the identity may be replaced until
    // `claimInstance` has succeeded.
    identify(next: NonNullable<typeof identity>) {
      if (claimed) throw new Error('The identity comes before the claim.');
      identity = next;
    },
    // With an identity the claim succeeds every time; a second launch is played with
    // `launchAgain`.
    async claimInstance() {
      if (!identity) throw new Error('The claim needs an identity.');
      claimed = true;
      return claimed;
    },
    // Also throws when the engine runs through the `started` option or because `openPage` started
    // it.
    async start(setup: EngineSetup) {
      if (engine) throw new Error('The engine runs already.');
      engine = setup;
    },
    pageAddress: (file: string) => new URL(file, PAGE_ORIGIN).href,
    session(name: string) {
      assertStarted();
      return sessionOf(name).session;
    },
    openWindow(windowOptions: WindowOptions) {
      const window = createFakeWindow(windowOptions, createPage(windowOptions), life, focus);
      windows.set(window.window, window);
      return window.window;
    },
    openView(pageOptions: PageOptions) {
      const { view, isShown } = createFakeView(createPage(pageOptions));
      views.set(view, isShown);
      return view;
    },
    // Closed windows are filtered out here but stay in the map, so `outside` still works for them.
    // `windowOf` builds on this list and therefore answers null once the window has closed.
    windows: () => [...windows.keys()].filter((window) => !window.closed),
    windowOf: (page: Page) => runtime.windows().find((window) => window.page === page) ?? null,
    findPage: (id: number) => [...pages.keys()].find((page) => page.id === id && !page.destroyed) ?? null,
    startHost(hostOptions: HostOptions) {
      // Hosts are not taken off the list, so the numbers stay distinct: 1000000 for the first,
      // 1000001 for the second.
      const host = createFakeHost(hostOptions, 1_000_000 + hosts.length);
      hosts.push(host);
      return host.host;
    },
    joinedPorts: createJoinedPorts,
    usage: () => fake.usage,
    // Without an argument this only asks. The answer is whether the result is dark: "light" gives
    // false even on a dark system, and "system" follows `setSystemDark`.
    colorMode(mode?: 'system' | 'light' | 'dark') {
      colorMode = mode ?? colorMode;
      return colorMode === 'system' ? systemDark : colorMode === 'dark';
    },
    // Imported on use, so that a test without pictures does not load the module.
    readPicture: async (file: string) => (await import('../node/pictures.ts')).readPicture(file),
    quit: life.quit,
  });

  // Starts the engine only if nobody has, so a test may skip that step; an application that calls
  // `start` afterwards gets an error. The page is returned once its load has completed.
  async function openPage(address = runtime.pageAddress('index.html')): Promise<FakePage> {
    if (!engine) await runtime.start({ pageFolder: facts.folders.application, schemes: [], switches: [] });
    const { page } = runtime.openWindow({
      session: 'default',
      bridge: '/bridge.js',
      size: { width: 1280, height: 840 },
      minimumSize: { width: 640, height: 520 },
      title: 'MarroVek',
      background: '#ffffff',
      titleBar: 'system',
    });
    await page.load(address);
    return inside(page);
  }

  function inside(page: Page): FakePage {
    return known(pages.get(page));
  }

  // Left unfrozen, unlike `runtime`, because a test assigns `usage` here and the runtime reads it
  // from this object at each call.
  const fake: FakeRuntime = {
    runtime,
    openPage,
    inside,
    outside: (window) => known(windows.get(window)),
    isShown: (view) => known(views.get(view))(),
    sessionOf,
    hosts,
    insideHost: (host) => known(hosts.find((other) => other.host === host)),
    user,
    opened,
    refuseNextOpening: (reason) => void (openingRefusal = reason),
    // The hand-over is copied as if it came from another process, so the listener cannot share an
    // object with the test. Without a folder the launch takes the parent folder of this runtime.
    launchAgain: ({ handOver = null, argv = [], folder: launchFolder = folder }) =>
      life.events.emit('second-launch', { handOver: copyWire(handOver), argv, folder: launchFolder }),
    activate: () => life.events.emit('activated', undefined),
    resume: () => life.events.emit('resumed', undefined),
    setLanguages: (next) => void (languages = next),
    setSystemDark: (dark) => void (systemDark = dark),
    addressesOfHosts,
    usage: [],
    // Getters, because these variables are assigned anew later; a plain property would keep the
    // null from the beginning.
    get identity() {
      return identity;
    },
    get engine() {
      return engine;
    },
    get exitCode() {
      return exitCode;
    },
  };
  return fake;
}

/**
 * Turns a failed lookup into an error at once, so a test that mixes up two runtimes does not go on
 * with undefined.
 */
function known<Side>(side: Side | undefined): Side {
  if (side === undefined) throw new Error('This belongs to another runtime.');
  return side;
}

/**
 * A null store makes `available` false and lets both directions reject. That is why the caller
 * compares the option with undefined: `??` would replace a deliberate null with the default store.
 */
function createFakeSecrets(store: string | null): SecretBox {
  async function turn(bytes: Uint8Array): Promise<Uint8Array> {
    if (store === null) throw new Error('The system has no secret store.');
    return turnOver(bytes);
  }
  return Object.freeze({
    available: async () => store !== null,
    backend: () => store,
    encrypt: (text: string) => turn(new TextEncoder().encode(text)),
    // `fatal` makes bytes that do not turn back into UTF-8 reject. The plain text "A" (0x41) turns
    // into 0xbe, which cannot begin a character, so unencrypted text is noticed.
    decrypt: async (bytes: Uint8Array) => new TextDecoder('utf-8', { fatal: true }).decode(await turn(bytes)),
  });
}

/** No secret, but nobody can mistake the result for the text. */
function turnOver(bytes: Uint8Array): Uint8Array {
  // Inverting twice gives the first value back, 0x41 to 0xbe to 0x41, so one function serves both
  // directions. `map` returns a new array and leaves the caller's bytes alone.
  return bytes.map((byte) => byte ^ 0xff);
}
