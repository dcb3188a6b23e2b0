import { createEventSource, createRefusable, type EventSource } from '../event-source.ts';
import type {
  DesktopRuntime,
  EditCommand,
  KeyPress,
  Off,
  Page,
  PageEvents,
  PageOptions,
  PointerInput,
  Port,
  Rect,
  Size,
  Wire,
} from '../port.ts';
import { hideTransport, toTransportAddress } from '../transport-address.ts';
import type { createKeyClaims } from './claimed-keys.ts';
import { evaluate, type DevToolsSession, type Protocol } from './devtools-connection.ts';
import type { DocumentLinks } from './document-links.ts';
import { holdFiles, type BridgeContext } from './native-paths.ts';
import { createFrame, createPageFrames } from './page-frames.ts';
import { followConsole } from './page-console.ts';
import { createPageLoads, type PageLoads } from './page-loads.ts';
import { createPagePointer } from './page-pointer.ts';
import { applyPermissions } from './page-permissions.ts';
import { watchPulse } from './page-pulse.ts';
import {
  BRIDGE_BINDING,
  BRIDGE_WORLD,
  createPageScripts,
  SPEND_PRESS,
  type PageScripts,
} from './page-scripts.ts';
import { prepareContent, type ContentOwner, type Verdict } from './page-sessions.ts';
import { addStyleSheet, capturePage, muteScript } from './page-surface.ts';
import type { WebSessions } from './web-session.ts';

/** What all pages share. */
export interface PageWorld {
  readonly applicationFolder: string;
  readonly links: DocumentLinks;
  readonly sessions: WebSessions;
  readonly claimKeys: ReturnType<typeof createKeyClaims>;
  /** The one that the user has chosen for the application. */
  colorMode(): ChosenColorMode;
}
export type ChosenColorMode = NonNullable<Parameters<DesktopRuntime['colorMode']>[0]>;

/** Where the browser shows a page. */
export interface PagePlace {
  /** A page has a target of its own, in a window or unseen; a view is a frame over another page. */
  readonly kind: 'page' | 'view over a page';
  /** Takes navigations, mouse input and requests for pictures; that of the page below for a frame. */
  readonly session: DevToolsSession;
  readonly frameId: string;
  /** Where the page begins within what the session draws. */
  area(): { x: number; y: number };
  isVisible(): boolean;
  /** Asks nobody. */
  close(): void;
}

/** A page, and what the rest of the runtime needs of it. */
export interface BrowserPage extends ContentOwner {
  readonly page: Page;
  readonly events: EventSource<PageEvents>;
  /** The views that are laid over the page, by the frames that hold them. */
  readonly views: Map<string, ContentOwner>;
  /** What was asked of the page before it had a place goes on now. */
  enter(place: PagePlace): Promise<void>;
  /** The browser has lost the page. It can enter another place and load again. */
  leave(reason: string): void;
  /** The page will never come back. */
  end(): void;
  readonly loads: Pick<PageLoads, 'isLoading' | 'address'>;
  /** Called when a document can be drawn, although its scripts may still have to fill it. */
  onDrawable(listener: () => void): Off;
  takeColors(): void;
  /** The world of the runtime's own scripts in the document that the page shows now. */
  context(): BridgeContext;
  /** Evaluates in that world. */
  run<Value>(expression: string): Promise<Value>;
}

let lastId = 0;

export function createBrowserPage(
  options: PageOptions,
  { links, sessions, claimKeys, colorMode, applicationFolder }: PageWorld,
  prepareLoad: (address: string) => Promise<void> = async () => {},
): BrowserPage {
  const id = ++lastId;
  const events = createEventSource<PageEvents>();
  const webSession = sessions.session(options.session);
  const frames = createPageFrames(webSession.ownAddress);
  const loads = createPageLoads(events, webSession.ownAddress);
  const pointer = createPagePointer(applicationFolder, events, context);
  const views = new Map<string, ContentOwner>();
  /** Of the page, and of the frames inside it that have one of their own. */
  const contents = new Set<DevToolsSession>();
  const drawable = new Set<() => void>();
  let place = createPlace();
  let runsIn: 'page' | 'view over a page' = 'page';
  let mainFrameId = '';
  let content: DevToolsSession | null = null;
  let contextId = 0; // none: the page shows no document
  let destroyed = false;
  let killed = false;
  let muted = false;

  const page: Page = Object.freeze({
    id,
    get destroyed() {
      return destroyed;
    },
    get mainFrame() {
      return frames.main;
    },
    on<Name extends keyof PageEvents>(name: Name, listener: (event: PageEvents[Name]) => void) {
      if (name === 'pointer') pointer.watch();
      return events.on(name, listener);
    },
    async load(address: string) {
      await prepareLoad(address);
      const { session } = await place.promise;
      await loads.load(address, toTransportAddress(webSession.transport, address) ?? address, session);
    },
    send: (channel: string, payload: Wire, ports?: readonly Port[]) =>
      links.send(page, channel, payload, ports),
    capture: async (area: Rect, size: Size) => capturePage(await place.promise, run, area, size),
    pointer: (input: PointerInput) => inBackground(() => pointer.send(input)),
    edit(command: EditCommand) {
      inBackground(async () => {
        const { session } = await place.promise;
        await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
      });
    },
    claimKeys: (keys: readonly KeyPress[], listener: (key: KeyPress) => void) =>
      claimKeys(page, keys, listener),
    addStyle: async (css: string) => addStyleSheet(context(), css),
    spendPress: () => run<boolean>(`${SPEND_PRESS}()`),
    holdFiles: async (fieldName: string, paths: readonly string[]) => holdFiles(context(), fieldName, paths),
    mute(value: boolean) {
      muted = value;
      inBackground(() => run(muteScript(muted)));
    },
    close() {
      place.promise.then(
        ({ close }) => close(),
        () => {},
      );
      end();
    },
    kill() {
      killed = true;
      crash();
    },
  });

  function crash(): void {
    inBackground(async () => content?.send('Page.crash'));
  }

  async function enter(next: PagePlace): Promise<void> {
    frames.begin(next.frameId);
    loads.begin(next.frameId);
    mainFrameId = next.frameId;
    runsIn = next.kind;
    if (runsIn === 'page') await prepareContent(next.session, browserPage, 'page');
    place.resolve(next);
  }

  function follow(session: DevToolsSession, part: 'page' | 'foreign frame'): void {
    frames.follow(session);
    contents.add(session);
    session.on('closed', () => contents.delete(session));
    if (colorMode() !== 'system') showColors(session);
    if (part === 'foreign frame') return;
    content = session;
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== mainFrameId) return;
      links.release(page);
      if (options.session === 'default' && runsIn === 'page') applyPermissions(session, frame.url, permits);
    });
    session.on('Page.downloadWillBegin', ({ url, guid }) => {
      if (webSession.allowsDownload(url)) return;
      inBackground(() => session.connection.browser.send('Browser.cancelDownload', { guid }));
    });
    loads.follow(session);
    session.on('Runtime.executionContextCreated', ({ context: { id: created, name, auxData } }) => {
      if (name !== BRIDGE_WORLD || auxData?.['frameId'] !== mainFrameId) return;
      contextId = created;
      pointer.documentChanged();
      inBackground(async () => {
        await run(MARKUP_READ);
        for (const listener of drawable) listener();
      });
      if (muted) inBackground(() => run(muteScript(true)));
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      // Only the runtime's own world has this function, but frames inside the page have such a world too.
      if (name !== BRIDGE_BINDING || executionContextId !== contextId) return;
      const document = frames.main;
      const crashIfThere = async () => {
        await evaluate(session, '0'); // a slow browser tells of the next document before it answers
        if (!document.gone) crash();
      };
      links.vouch(payload, page, () => inBackground(crashIfThere));
    });
    session.on('Inspector.targetCrashed', () => {
      loseDocument(killed ? 'killed' : 'crashed');
      killed = false;
    });
    const hide = (text: string) => hideTransport(webSession.transport, text);
    followConsole(session, ({ message, source, ...line }) =>
      events.emit('console', { ...line, message: hide(message), source: hide(source) }),
    );
    watchPulse(session, {
      onHang: () => events.emit('unresponsive', undefined),
      onStop: () => events.emit('stopped', undefined),
    });
  }

  function permits(name: string): boolean {
    return webSession.permits({ name, page, mainFrame: true, address: frames.main.address });
  }

  function showColors(session: DevToolsSession): void {
    const mode = colorMode();
    const features = [{ name: 'prefers-color-scheme', value: mode === 'system' ? '' : mode }];
    inBackground(() => session.send('Emulation.setEmulatedMedia', { features }));
  }

  function context(): BridgeContext {
    if (content === null || contextId === 0) throw new Error('The page shows no document.');
    return { session: content, contextId };
  }

  async function run<Value>(expression: string): Promise<Value> {
    const { session, contextId: world } = context();
    return evaluate(session, expression, world);
  }

  function loseDocument(reason: string): void {
    endDocument();
    loads.abort(`The page's process has ended (${reason}).`);
    events.emit('crashed', { reason });
  }

  function endDocument(): void {
    contextId = 0;
    frames.end();
    links.release(page);
  }

  function leave(reason: string): void {
    content = null;
    const next = createPlace();
    place.resolve(next.promise); // whoever still waits for the lost place gets the next one
    place = next;
    loseDocument(reason);
  }

  function end(): void {
    if (destroyed) return;
    destroyed = true;
    endDocument();
    const gone = new Error('The page is gone.');
    loads.abort(gone.message);
    place.reject(gone);
    events.emit('destroyed', undefined);
  }

  async function judge(held: Protocol.Fetch.requestPausedPayload): Promise<Verdict> {
    const { frameId, resourceType: type, redirectedRequestId, request } = held;
    const frame = frames.find(frameId);
    const isDocument = type === 'Document';
    const redirect = redirectedRequestId !== undefined;
    const isOwnLoad = isDocument && frameId === mainFrameId && !redirect && loads.isOwn(request.url);
    if (isDocument && !isOwnLoad) {
      const address = webSession.ownAddress(request.url);
      // A frame can go while its request waits here. It must not pass for the page itself.
      const asking = frameId === mainFrameId ? frames.main : (frame ?? createFrame('', '', frames.main));
      const asked = createRefusable({ address, frame: asking, redirect });
      events.emit('navigate', asked.event);
      if (asked.isRefused()) return { fail: 'Aborted' };
    }
    const referrer = request.headers['Referer'] ?? '';
    const decision = await webSession.decide({ address: request.url, type, frame, referrer });
    if (decision !== 'cancel') return decision;
    // An aborted navigation leaves the document as it is; the other answer shows an error in its place.
    return { fail: isDocument && !isOwnLoad ? 'Aborted' : 'BlockedByClient' };
  }

  function scriptsFor(own: boolean): PageScripts {
    const { bridge, bridgeArguments = [], allow = [] } = options;
    return createPageScripts({
      applicationFolder,
      bridge: own && bridge !== undefined ? { file: bridge, arguments: bridgeArguments, runsIn } : null,
      transport: own ? webSession.transport : null,
      allow,
    });
  }

  const browserPage: BrowserPage = Object.freeze({
    page,
    events,
    views,
    enter,
    leave,
    end,
    loads,
    onDrawable(listener: () => void) {
      drawable.add(listener);
      return () => void drawable.delete(listener);
    },
    takeColors: () => contents.forEach(showColors),
    context,
    run,
    get scripts() {
      return scriptsFor(true);
    },
    get foreignScripts() {
      return scriptsFor(false);
    },
    heldRequests: options.session === 'default' ? HELD_IN_WINDOWS : [{ urlPattern: '*' }],
    judge,
    follow,
    wantsWindow: (address: string) => events.emit('new-window', { address: webSession.ownAddress(address) }),
    findView: (frameId: string) => views.get(frameId) ?? null,
  });
  return browserPage;
}

/** The application's own scripts, styles and fonts, which make most of its start, load without this detour. */
const HELD_IN_WINDOWS: readonly Protocol.Fetch.RequestPattern[] = [
  { urlPattern: 'marrovek-*' },
  { urlPattern: 'http://marrovek-*' },
  { urlPattern: 'https://*' },
  ...(['Document', 'Image', 'Media', 'XHR', 'Fetch', 'EventSource', 'Other'] as const).map(
    (resourceType) => ({
      urlPattern: '*',
      resourceType,
    }),
  ),
];

const MARKUP_READ = `document.readyState !== 'loading' || new Promise((resolve) => {
  document.addEventListener('readystatechange', () => resolve(true), { once: true });
})`;

function createPlace() {
  const place = Promise.withResolvers<PagePlace>();
  place.promise.catch(() => {}); // whoever waits for it hears
  return place;
}

/** For what nobody waits for: the page may go at any time. */
function inBackground(work: () => Promise<unknown>): void {
  work().catch(() => {});
}
