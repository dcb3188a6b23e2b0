/*
 * Stands in for a browser page: `page` is what the main process holds, and the other members act
 * for the page and its user. What the page sends goes through `post` to the request channels; what
 * it is sent goes through `receive` into `received` and on to the bridge's listeners. Both need a
 * document, which a successful `load` brings and `endDocument` takes away. The session judges
 * addresses, permissions and downloads. A frame's `gone` flag tells work still under way that its
 * document has ended.
 */
import { createFrame, type OwnFrame } from '../chromium/page-frames.ts';
import type { createRequestChannels } from '../chromium/request-channels.ts';
import { createEventSource, createRefusable } from '../event-source.ts';
import { joinFailure } from '../failure-parts.ts';
import type {
  EditCommand,
  Frame,
  KeyPress,
  Off,
  Page,
  PageEvents,
  PageOptions,
  PointerInput,
  Port,
  Wire,
} from '../port.ts';
import { isSameKey } from '../same-key.ts';
import type { SocketMessage } from '../socket-messages.ts';
import type { FakeSession, FetchOptions } from './fake-session.ts';
import { copyMessage, copyWire, createPortsOfProcess } from './process-border.ts';

interface PageMessage {
  readonly channel: string;
  readonly payload: Wire;
  readonly ports: readonly Port[];
}

/** The page's side: what the page and its user do, and what reached them. */
export interface FakePage {
  readonly page: Page;
  readonly options: PageOptions;
  /** Everything that was sent to the page's bridge, oldest first. */
  readonly received: readonly PageMessage[];
  /** As the page's bridge hears it; stays over later documents. */
  on(channel: string, listener: (payload: Wire, ports: readonly Port[]) => void): Off;
  /** Rejects with the handler's message. Comes from the main frame unless another one is named. */
  request(channel: string, payload?: Wire, from?: Frame): Promise<Wire>;
  send(channel: string, payload?: Wire, from?: Frame): void;
  addFrame(frame: { address: string; name?: string; parent?: Frame }): Frame;
  fetch(address: string, options?: FetchOptions & { frame?: Frame }): Promise<Response>;

  /** The page follows a link, or is redirected; false when that was refused. */
  navigate(address: string, how?: { frame?: Frame; redirect?: boolean }): Promise<boolean>;
  /** The address changes and the document stays. */
  moveWithin(address: string): void;
  /** The next load ends with this error. */
  failNextLoad(code: number, description: string): void;
  openWindow(address: string): void;
  askPermission(name: string, from?: Frame): boolean;
  startDownload(address: string): boolean;

  /** False when the main process has claimed the key. */
  press(key: Partial<KeyPress> & { key: string }): boolean;
  /** False when a listener took the input away from the page. */
  pointer(input: PointerInput): boolean;
  /** The user has clicked or typed, so that the page may do what needs a gesture. */
  activate(): void;

  log(message: string, level?: string): void;
  failBridge(message: string): void;
  crash(reason?: string): void;
  hang(): void;
  /** A script that did not end was stopped. */
  stop(): void;

  /** What the main process has done to the page. */
  readonly muted: boolean;
  readonly styles: readonly string[];
  readonly pointerInputs: readonly PointerInput[];
  readonly edits: readonly EditCommand[];
  /** By the names of their fields. */
  readonly heldFiles: Readonly<Record<string, readonly string[]>>;
  /** What `capture` answers. */
  picture: Uint8Array | null;
}

interface PageWorld {
  id: number;
  session: FakeSession;
  requests: ReturnType<typeof createRequestChannels>;
}

export function createFakePage(options: PageOptions, { id, session, requests }: PageWorld): FakePage {
  const events = createEventSource<PageEvents>();
  const bridge = createEventSource<Record<string, PageMessage>>();
  const ports = createPortsOfProcess();
  const received: PageMessage[] = [];
  const pointerInputs: PointerInput[] = [];
  const edits: EditCommand[] = [];
  const heldFiles: Record<string, readonly string[]> = {};
  // Each style is wrapped in an object of its own, so the same text added twice counts twice, and
  // removing one leaves the other.
  const styles = new Set<{ css: string }>();
  const keyClaims = new Set<{ keys: readonly KeyPress[]; listener: (key: KeyPress) => void }>();
  // The main frame comes first and `addFrame` appends behind it; `mainFrame` relies on this list
  // not being empty.
  let frames: OwnFrame[] = [createFrame('about:blank', '', null)];
  let hasDocument = false;
  // The number of the newest load. A load that finds another number here after waiting has been
  // overtaken.
  let loads = 0;
  let nextFailure: { code: number; description: string } | null = null;
  let destroyed = false;
  let activated = false;
  let muted = false;

  const mainFrame = () => frames[0]!;

  const page: Page = Object.freeze({
    id,
    get destroyed() {
      return destroyed;
    },
    get mainFrame() {
      return mainFrame();
    },
    on: events.on,
    load,
    send: receive,
    // Read at the time of the call, so a picture set on the fake later is the one that is
    // captured.
    capture: async () => fake.picture,
    pointer: (input: PointerInput) => void pointerInputs.push(input),
    edit: (command: EditCommand) => void edits.push(command),
    claimKeys(keys: readonly KeyPress[], listener: (key: KeyPress) => void) {
      const claim = { keys, listener };
      keyClaims.add(claim);
      return () => void keyClaims.delete(claim);
    },
    async addStyle(css: string) {
      const style = { css };
      styles.add(style);
      return () => void styles.delete(style);
    },
    // One activation pays for one press: a second call gives false until `activate` is called
    // again.
    async spendPress() {
      const isPressed = activated;
      activated = false;
      return isPressed;
    },
    async holdFiles(fieldName: string, paths: readonly string[]) {
      heldFiles[fieldName] = paths;
    },
    mute: (value: boolean) => void (muted = value),
    close() {
      if (destroyed) return;
      destroyed = true;
      endDocument();
      events.emit('destroyed', undefined);
    },
    // The page has crashed but is not destroyed, so it can be loaded again.
    kill: () => crash('killed'),
  });

  async function load(address: string): Promise<void> {
    const thisLoad = ++loads;
    await Promise.resolve();
    if (destroyed) throw new Error('The page is gone.');
    events.emit('navigating', { sameDocument: false });
    const admitted = await session.admits({ address, kind: 'main-document', frame: null, referrer: '' });
    // Of two loads begun in one turn, the first has number 1 and finds 2 here, so it rejects
    // without touching the document. Closing does not raise the number, which is why `destroyed`
    // is asked as well.
    if (destroyed || thisLoad !== loads) throw new Error(`ERR_ABORTED (-3) loading '${address}'`);

    // A refusal by the session goes before a prepared failure, and uses it up all the same. A load
    // that was aborted above leaves it for the next one.
    const failure = admitted ? nextFailure : { code: -20, description: 'ERR_BLOCKED_BY_CLIENT' };
    nextFailure = null;
    endDocument();
    // A failed load replaces the frames too, but `hasDocument` stays false: the page has the new
    // address and can neither send nor receive.
    frames = [createFrame(address, '', null)];
    if (failure) {
      events.emit('load-failed', { ...failure, address });
      throw new Error(`${failure.description} (${failure.code}) loading '${address}'`);
    }
    hasDocument = true;
    events.emit('loaded', { address });
  }

  /** Messages, ports and frames belong to one document. */
  function endDocument(): void {
    hasDocument = false;
    activated = false;
    for (const frame of frames) frame.gone = true;
    ports.release();
  }

  function receive(channel: string, payload: Wire, sent: readonly Port[] = []): void {
    const copy = copyWire(payload);
    if (!hasDocument || options.bridge === undefined) {
      for (const port of sent) port.close();
      return;
    }
    const message = { channel, payload: copy, ports: ports.receive(sent) };
    received.push(message);
    // Remembers the frame of this moment. If a load replaces it before the microtask runs, the
    // message stays in `received` and does not reach the listeners of the next document.
    const document = mainFrame();
    queueMicrotask(() => document.gone || bridge.emit(channel, message));
  }

  /** Hands the message to the main process, as the document's socket does. */
  function post(
    message: SocketMessage,
    frame: Frame,
    send: (answer: SocketMessage) => void = () => {},
  ): void {
    if (options.bridge === undefined) throw new Error('This page has no bridge.');
    if (!hasDocument) throw new Error('This page shows no document that could send anything.');
    if (frame.gone) throw new Error('The sending frame is gone.');
    requests.receive(copyMessage(message), { page, frame, send, open: () => {}, close: () => {} });
  }

  async function request(channel: string, payload?: Wire, from: Frame = mainFrame()): Promise<Wire> {
    const answer = await new Promise<SocketMessage>((resolve) => {
      // The number can be 1 for every request, as each has its own `send` to take the answer. When
      // `post` throws in here, the promise rejects, whereas `send` below throws straight at its
      // caller.
      post({ request: 1, channel, payload }, from, (message) => resolve(copyMessage(message)));
    });
    // The answer may arrive after a load, a crash or a close, when nobody is left in the page to
    // hear it.
    if (from.gone) throw new Error('The document that asked is gone.');
    if ('failure' in answer) throw joinFailure(answer);
    return 'payload' in answer ? answer.payload : undefined;
  }

  const send = (channel: string, payload?: Wire, from: Frame = mainFrame()) =>
    post({ channel, payload }, from);

  function addFrame(frame: { address: string; name?: string; parent?: Frame }): Frame {
    const added = createFrame(frame.address, frame.name ?? '', frame.parent ?? mainFrame());
    frames.push(added);
    return added;
  }

  async function navigate(
    address: string,
    { frame = mainFrame(), redirect = false }: { frame?: Frame; redirect?: boolean } = {},
  ): Promise<boolean> {
    const asked = createRefusable({ address, frame, redirect });
    events.emit('navigate', asked.event);
    if (asked.isRefused()) return false;
    // A frame of a replaced document is no longer in the list, so navigating it throws. Another
    // frame than the main one just takes the new address, without asking the session or telling of
    // a load.
    const target = frames.find((own) => own === frame);
    if (!target) throw new Error('The frame is not part of the page.');
    if (target === mainFrame()) await load(address).catch(() => {}); // "load-failed" has told
    else target.address = address;
    return true;
  }

  function press(key: Partial<KeyPress> & { key: string }): boolean {
    const pressed: KeyPress = { shift: false, control: false, alt: false, meta: false, ...key };
    // The matching claims are collected before a listener runs, so one that gives up its claim
    // does not change who hears this press. All that match are called, not just the first.
    const claims = [...keyClaims].filter(({ keys }) => keys.some((other) => isSameKey(other, pressed)));
    for (const { listener } of claims) listener(pressed);
    return claims.length === 0;
  }

  // This is the user's own input, which listeners may refuse; what the main process sends through
  // `page.pointer` goes to `pointerInputs` instead.
  function pointer(input: PointerInput): boolean {
    const asked = createRefusable(input);
    events.emit('pointer', asked.event);
    return !asked.isRefused();
  }

  // Without the higher number, a load waiting for the session would go on and show its document
  // after the crash.
  function crash(reason = 'crashed'): void {
    if (destroyed) return;
    loads += 1; // a load that is under way has lost its process
    endDocument();
    events.emit('crashed', { reason });
  }

  const fake: FakePage = {
    page,
    options,
    received,
    on: (channel, listener) => bridge.on(channel, (message) => listener(message.payload, message.ports)),
    request,
    send,
    addFrame,
    fetch: (address, { frame = mainFrame(), ...how } = {}) => session.fetch(address, { ...how, frame }),
    navigate,
    // The frame object is kept, so ports stay open and messages under way still arrive.
    moveWithin(address) {
      mainFrame().address = address;
      events.emit('navigating', { sameDocument: true });
    },
    failNextLoad: (code, description) => void (nextFailure = { code, description }),
    openWindow: (address) => events.emit('new-window', { address }),
    askPermission: (name, from = mainFrame()) =>
      session.permits({ name, page, mainFrame: from === mainFrame(), address: from.address }),
    startDownload: session.downloads,
    press,
    pointer,
    activate: () => void (activated = true),
    log: (message, level = 'info') =>
      events.emit('console', { level, message, line: 1, source: mainFrame().address }),
    failBridge: (message) => events.emit('bridge-failed', { message, stack: `Error: ${message}` }),
    crash,
    hang: () => events.emit('unresponsive', undefined),
    stop: () => events.emit('stopped', undefined),
    // A getter, because the value is replaced by `mute`; a plain property would keep the one from
    // the start.
    get muted() {
      return muted;
    },
    get styles() {
      return [...styles].map(({ css }) => css);
    },
    pointerInputs,
    edits,
    heldFiles,
    picture: null,
  };
  return fake;
}
