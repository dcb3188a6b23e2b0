/** Ends a subscription; later calls do nothing. */
export type Off = () => void;
/** What may cross a process border: JSON values and byte arrays, copied. */
export type Wire =
  | null
  | undefined
  | boolean
  | number
  | string
  | Uint8Array
  | readonly Wire[]
  | { readonly [key: string]: Wire };
export interface Size {
  width: number;
  height: number;
}
export interface Rect extends Size {
  x: number;
  y: number;
}
/** Calls its listeners one after another, in the order in which they were added. */
export interface Source<Events> {
  on<Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void): Off;
}
/** A step that a listener may stop; only a call made before the listener returns counts. */
export interface Refusable {
  refuse(): void;
}

export interface DesktopRuntime extends Source<RuntimeEvents> {
  readonly facts: RuntimeFacts;
  readonly secrets: SecretBox;
  readonly dialogs: Dialogs;
  readonly system: SystemOpener;
  readonly requests: RequestRegistrar;
  readonly extras: PlatformExtras;
  /** Sets name, data folder and (Windows) application id; before claimInstance. */
  identify(identity: { name: string; dataFolder: string; applicationId: string }): void;
  /** True for the first instance; otherwise hands the value to that one and answers false. */
  claimInstance(handOver: Wire): Promise<boolean>;
  /** Starts the page engine; everything that must be fixed before the first page is an argument. */
  start(setup: EngineSetup): Promise<void>;
  /** The address under which windows load a file of the page folder, `http://marrovek.localhost/...`. */
  pageAddress(file: string): string;
  /** The session named "default" serves application windows; every other one lives in memory. */
  session(name: string): WebSession;
  openWindow(options: WindowOptions): AppWindow;
  /** A page without a window: hidden until a window adds it as a child view. */
  openView(options: PageOptions): ChildView;
  windows(): readonly AppWindow[];
  windowOf(page: Page): AppWindow | null;
  findPage(id: number): Page | null;
  startHost(options: HostOptions): HostProcess;
  /** Two joined ports; each may be sent to a page or to a host process. */
  joinedPorts(): readonly [Port, Port];
  /** Memory and processor use of the application's own processes. */
  usage(): readonly { pid: number; residentBytes: number; cpuPercent: number }[];
  /** Sets the colour mode of all windows when one is given; true when dark is in effect. */
  colorMode(mode?: 'system' | 'light' | 'dark'): boolean;
  /** Null when the file holds no picture. */
  readPicture(path: string): Promise<Picture | null>;
  quit(): void;
}
export interface RuntimeEvents {
  'second-launch': { handOver: Wire; argv: readonly string[]; folder: string };
  activated: void;
  'last-window-closed': void;
  'quit-asked': Refusable;
  quitting: void;
  ended: void;
  resumed: void;
}
export interface RuntimeFacts {
  readonly packaged: boolean;
  readonly version: string;
  /** The program that runs a script file when given its path, and the variable that must be "1" for it, if any. */
  readonly scriptProgram: string;
  readonly scriptSwitch: string | null;
  readonly folders: { application: string; resources: string; applicationData: string; documents: string };
  /** The system's preferred languages now, best first; never empty. */
  languages(): readonly string[];
}
export interface EngineSetup {
  pageFolder: string;
  /** The address of a server that takes the folder's place, and makes the pages anew as their sources change. */
  developmentServer?: string | undefined;
  schemes: readonly { name: string; crossOrigin: boolean; streaming: boolean }[];
  switches: readonly string[];
}

export interface PageOptions {
  session: string;
  /** Script file that runs first in the page's main frame, with its arguments. */
  bridge?: string;
  bridgeArguments?: readonly string[];
  /** Abilities that are off unless named. */
  allow?: readonly PageAbility[];
}
export type PageAbility = 'webgl' | 'page-dialogs' | 'developer-tools';
export interface WindowOptions extends PageOptions {
  size: Size;
  minimumSize: Size;
  title: string;
  /** Seen until the page draws its own, where the engine can do that. */
  background: string;
  icon?: string;
  /** "page": the page draws the title bar; only where extras.titleBar exists. */
  titleBar: 'system' | 'page';
}
export interface AppWindow extends Source<WindowEvents> {
  readonly page: Page;
  readonly closed: boolean;
  state(): {
    visible: boolean;
    minimized: boolean;
    maximized: boolean;
    fullScreen: boolean;
    size: Size;
    contentSize: Size;
  };
  change(change: Partial<Pick<WindowOptions, 'size' | 'minimumSize' | 'title' | 'background'>>): void;
  /** "restore" undoes minimised, else maximised; "close" asks first, as the user's own close does. */
  act(action: 'show' | 'center' | 'focus' | 'minimize' | 'maximize' | 'restore' | 'close'): void;
  addView(view: ChildView): void;
  removeView(view: ChildView): void;
}
export interface WindowEvents {
  ready: void;
  closing: Refusable;
  closed: void;
  focus: void;
  blur: void;
  shown: void;
  hidden: void;
  minimized: void;
  restored: void;
  'full-screen': boolean;
}
export interface ChildView {
  readonly page: Page;
  /** Only `seen` is shown of it, in the same coordinates; all of it when absent. */
  place(area: Rect, seen?: Rect): void;
  area(): Rect;
  show(visible: boolean): void;
}
export interface Frame {
  readonly address: string;
  readonly name: string;
  readonly parent: Frame | null;
  readonly gone: boolean;
}
export interface Page extends Source<PageEvents> {
  /** Positive, never given twice in one run. */
  readonly id: number;
  readonly destroyed: boolean;
  /** A new object after each load of another document. */
  readonly mainFrame: Frame;
  load(address: string): Promise<void>;
  /** To the bridge of the main frame; dropped when the page is gone. */
  send(channel: string, payload: Wire, ports?: readonly Port[]): void;
  /** PNG bytes of a part of the page at the given size; null when nothing could be drawn. */
  capture(area: Rect, size: Size): Promise<Uint8Array | null>;
  pointer(input: PointerInput): void;
  /** What the user's own keys do, wherever the page has its focus. */
  edit(command: EditCommand): void;
  /** The page does not see these key presses (first press only); the listener does. */
  claimKeys(keys: readonly KeyPress[], listener: (key: KeyPress) => void): Off;
  addStyle(css: string): Promise<Off>;
  /** Whether its user has just pressed something in it. Each press counts once. */
  spendPress(): Promise<boolean>;
  /** The page finds these files and folders of the machine in its file field of that name, and can give them to a drag. */
  holdFiles(fieldName: string, paths: readonly string[]): Promise<void>;
  mute(muted: boolean): void;
  /** Destroys the page without asking it; kill ends its renderer process. */
  close(): void;
  kill(): void;
}
export interface PageEvents {
  loaded: { address: string };
  'load-failed': { code: number; description: string; address: string };
  /** A frame wants another document; not raised for load(). */
  navigate: Refusable & { address: string; frame: Frame; redirect: boolean };
  /** The main frame leaves its document or moves within it. */
  navigating: { sameDocument: boolean };
  /** The page asked for a new window; it never gets one. A frame in it, and a view, can ask once after each press. */
  'new-window': { address: string };
  /** Mouse input of the page; refuse() works on child views only. */
  pointer: Refusable & PointerInput;
  console: { level: string; message: string; line: number; source: string };
  'bridge-failed': { message: string; stack: string };
  /**
   * The page's process has ended. Unless it was killed, a window loads its page again; a view stays as it is. One that
   * did not leave the page below its keyboard or its time ends with the reason 'disturbed the window'.
   */
  crashed: { reason: string };
  unresponsive: void;
  /** A script that did not end was stopped halfway. The page still answers, but needs to be loaded again. */
  stopped: void;
  destroyed: void;
}
export type EditCommand = 'cut' | 'copy' | 'paste';
export interface PointerInput {
  /** The wheel is only reported where the page itself has nothing to scroll; the movement tells how far. */
  kind: 'move' | 'down' | 'up' | 'leave' | 'wheel';
  x: number;
  y: number;
  button?: 'left' | 'middle' | 'right';
  clicks?: number;
  movementX?: number;
  movementY?: number;
  modifiers?: readonly string[];
}
export interface KeyPress {
  key: string;
  shift: boolean;
  control: boolean;
  alt: boolean;
  meta: boolean;
}

export interface WebSession {
  /** Replaces the session's rules; without rules nothing is permitted and every request passes. */
  rule(rules: SessionRules): void;
  serve(scheme: string, answer: (request: Request) => Response | Promise<Response>): Off;
  resolveHost(name: string): Promise<readonly string[]>;
  /** No page needs a private session any more. What it stored went with its pages, and its addresses answer nobody. */
  end(): void;
}
export interface SessionRules {
  permission(ask: { name: string; page: Page; mainFrame: boolean; address: string }): boolean;
  download(address: string): boolean;
  request(ask: {
    address: string;
    kind: RequestKind;
    frame: Frame | null;
    referrer: string;
  }): boolean | Promise<boolean>;
}
export type RequestKind =
  | 'main-document'
  | 'frame-document'
  | 'script'
  | 'style'
  | 'font'
  | 'image'
  | 'media'
  | 'fetch'
  | 'other';

export interface RequestRegistrar {
  /** One handler per channel; its result or failure message answers the page. */
  handle(channel: string, handler: (event: RequestEvent, payload: Wire) => Wire | Promise<Wire>): Off;
  on(channel: string, listener: (event: RequestEvent, payload: Wire) => void): Off;
}
export interface RequestEvent {
  readonly page: Page;
  readonly frame: Frame;
}
/** What a bridge script receives inside its page. */
export interface BridgeKit {
  readonly arguments: readonly string[];
  request(channel: string, payload?: Wire): Promise<Wire>;
  send(channel: string, payload?: Wire): void;
  on(
    channel: string,
    listener: (payload: Wire, ports: readonly InstanceType<typeof MessagePort>[]) => void,
  ): Off;
  /** Puts one immutable object on the page's window. */
  publish(name: string, api: object): void;
  /** Native path of a dropped or picked file, at once; empty text for a file made in the page. */
  pathOf(file: File): string;
}

export interface HostOptions {
  module: string;
  arguments: readonly string[];
  name: string;
  heapMegabytes: number;
  /** The application's own environment when absent. */
  environment?: Readonly<Record<string, string>>;
}
export interface HostProcess extends Source<{
  spawned: void;
  message: Delivery;
  failed: Error;
  exited: number;
}> {
  readonly pid: number | null;
  post(message: Wire, ports?: readonly Port[]): void;
  kill(): void;
}
export interface Delivery {
  data: Wire;
  ports: readonly Port[];
}
export interface Port extends Source<{ message: Wire; closed: void }> {
  start(): void;
  /** Calls `taken` when the other side has the message: wait for it when sending more than memory should hold. */
  post(message: Wire, taken?: () => void): void;
  close(): void;
}
/** Inside a host process; null in any other process. */
export type ParentLink = (Source<{ message: Delivery }> & { post(message: Wire): void }) | null;

export interface Dialogs {
  /** The index of the chosen button; `cancel` when the box is dismissed. */
  ask(box: MessageBox, owner?: AppWindow | null): Promise<number>;
  /** Absolute paths; empty when the user cancelled. */
  pick(options: PickOptions, owner?: AppWindow | null): Promise<readonly string[]>;
  /** Works before start() and waits until the user has seen it. */
  stop(title: string, text: string): void;
}
export interface MessageBox {
  kind: 'info' | 'question' | 'warning' | 'error';
  buttons: readonly string[];
  default: number;
  cancel: number;
  title?: string;
  message: string;
  detail?: string;
}
export interface PickOptions {
  kind: 'file' | 'folder' | 'any';
  several?: boolean;
  title?: string;
  /** The text of the button that chooses, and whether the dialog makes folders: not every system's dialog can be told. */
  button?: string;
  mayCreateFolder?: boolean;
  startIn?: string;
  filter?: { name: string; extensions: readonly string[] };
}
export interface SystemOpener {
  openAddress(address: string): Promise<void>;
  /** Fails with the code `NO_PROGRAM` where the system has none for it. */
  openPath(path: string): Promise<void>;
  reveal(path: string): void;
}
/** The system's keyring may ask the user before it answers, so nothing here is answered at once. */
export interface SecretBox {
  /** Answers within seconds; a keyring that is still asking its user counts as none until it has answered. */
  available(): Promise<boolean>;
  /** Linux only: the store in use; "basic_text" means that it protects nothing. */
  backend(): string | null;
  /** Fails when nothing can protect the text, also when the user refuses to unlock the keyring. */
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): Promise<string>;
}
export interface Picture extends Size {
  png(crop: Rect, size: Size): Promise<Uint8Array>;
}

/** Each member is absent where the platform or the build has no such thing. */
export interface PlatformExtras {
  menus?: { set(bar: readonly MenuItem[], dock: readonly MenuItem[]): void };
  dockIcon?: (file: string) => void;
  bringToFront?: () => void;
  titleBar?: {
    buttons?(window: AppWindow, visible: boolean | null, at: { x: number; y: number } | null): void;
    overlay?(window: AppWindow, colors: { background: string; symbols: string; height: number }): void;
  };
}
export type MenuItem =
  | 'separator'
  | { standard: string }
  | { id: string; text: string; shortcut?: string; marked?: boolean; run(): void }
  | { id?: string; text: string; items: readonly MenuItem[] };
