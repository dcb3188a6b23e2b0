import type { ApplicationLife, ClosableWindow } from '../application-life.ts';
import { createEventSource, createRefusable } from '../event-source.ts';
import type { AppWindow, ChildView, Size, WindowEvents, WindowOptions } from '../port.ts';
import type { BlankWindow, BrowserEngine } from './browser-engine.ts';
import type { BrowserPage } from './browser-page.ts';
import { findTab, type BrowserWindowInfo, type Controller } from './controller.ts';
import type { DevToolsConnection } from './devtools-connection.ts';
import type { LastingStorage } from './lasting-storage.ts';
import { answerDialogs } from './page-dialogs.ts';
import { iconScript } from './window-icon.ts';
import { atLeast, findMiddle, findPlace } from './window-place.ts';

/** A window of the application. The browser's window behind it is replaced when the browser dies. */
export interface BrowserWindow {
  readonly window: AppWindow;
  readonly page: BrowserPage;
  /** The browser's own window; null while there is none. */
  readonly shell: BlankWindow | null;
  /** Opens it in this engine, as it was in the last one; what was asked of it meanwhile is done then. */
  open(engine: BrowserEngine): Promise<void>;
  focusChanged(focused: boolean): void;
  boundsChanged(info: BrowserWindowInfo): void;
}

interface WindowParts {
  readonly page: BrowserPage;
  readonly life: ApplicationLife;
  readonly storage: LastingStorage;
  addView(view: ChildView): void;
  removeView(view: ChildView): void;
}

/** The user's hand and the window manager's animations send many changes; the last one counts. */
const REST_MS = 60;
/** Within that, a window manager that lays out windows side by side puts back one that has made itself larger. */
const PUT_BACK_MS = 2_000;
/** A window without any title would show its address. */
const NO_TITLE = '\u200b';

export function createBrowserWindow(options: WindowOptions, parts: WindowParts): BrowserWindow {
  const { page, life, storage } = parts;
  const events = createEventSource<WindowEvents>();
  let { title, minimumSize } = options;
  let size = atLeast(options.size, minimumSize);
  let contentSize = size;
  let corner: { left: number; top: number } | null = null; // where the user has put it
  let enlarged = { from: size, at: -Infinity, again: false }; // the last time it was too small
  let state: BrowserWindowInfo['state'] = 'normal';
  let visible = false;
  let seen = false; // it opens minimised, which is nobody's wish
  let focused = false;
  let closing = false;
  let closed = false;
  let shell: BlankWindow | null = null;
  let rest: NodeJS.Timeout | undefined;
  let opened = Promise.withResolvers<Controller>();
  let lastCommand = Promise.resolve();

  const endReady = [page.onDrawable(becomeReady), page.page.on('load-failed', becomeReady)];
  function becomeReady(): void {
    for (const off of endReady) off();
    events.emit('ready', undefined);
  }
  page.onDrawable(showTitle);
  page.onDrawable(showIcon);

  async function open(engine: BrowserEngine): Promise<void> {
    const { controller } = engine;
    const blank = await engine.openWindow();
    const { session, targetId, windowId } = blank;
    answerDialogs(session, targetId, {
      close: () => void closable.close(),
      mayLeave: () => closing || page.loads.isLoading(),
      showsDialogs: options.allow?.includes('page-dialogs') ?? false,
    });
    session.on('closed', () => {
      if (closing || !session.connection.browser.closed) end();
      else lose();
    });
    // Without a gesture of the user the browser would close the page, or leave it, without asking it.
    session.on('Page.domContentEventFired', () => {
      session.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {});
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== targetId) return;
      // The browser forgets it with each document.
      const holdZoom = async () =>
        controller.call('tabs.setZoomSettings', await findTab(controller, windowId), { mode: 'disabled' });
      holdZoom().catch(() => {});
    });
    const move = (area: object) => controller.call('windows.update', windowId, area);
    const center = async () => move(await findPlace(controller, size, windowId));
    await Promise.all([
      // The browser refuses the user's own place when more than half of the window was out of sight there.
      corner ? move({ ...corner, ...size }).catch(center) : center(),
      storage.enter(session),
      page.enter({
        kind: 'page',
        session,
        frameId: targetId,
        area: () => ({ x: 0, y: 0 }),
        isVisible: () => visible && state !== 'minimized',
        close: () => void session.send('Page.navigate', { url: 'about:blank' }).catch(() => {}),
      }),
    ]);
    shell = blank; // not before: what the browser does with a new window is nobody's wish
    opened.resolve(controller);
    if (options.allow?.includes('developer-tools')) {
      openDeveloperTools(session.connection, targetId).catch(() => {}); // older browsers cannot
    }
    if (visible) update({ state, focused: state !== 'minimized' });
  }

  /** The browser has died; another one will open the window again. */
  function lose(): void {
    shell = null;
    seen = false;
    const next = Promise.withResolvers<Controller>();
    opened.resolve(next.promise); // what is asked of the window meanwhile is done in the next browser
    opened = next;
    focusChanged(false);
    page.leave('the browser has ended');
  }

  function end(): void {
    if (closed) return;
    clearTimeout(rest);
    focusChanged(false);
    closed = true;
    visible = false;
    page.end();
    events.emit('closed', undefined);
    life.windowClosed(closable);
  }

  const closable: ClosableWindow = {
    close() {
      if (closing) return true;
      const asked = createRefusable({});
      events.emit('closing', asked.event);
      if (asked.isRefused()) return false;
      closing = true;
      command(async () => shell?.close());
      return true;
    },
  };

  /** What is asked of the window happens in that order, once the window is there. */
  function command(run: (controller: Controller, windowId: number) => Promise<unknown>): void {
    lastCommand = lastCommand.then(async () => {
      const controller = await opened.promise;
      if (shell !== null) await run(controller, shell.windowId).catch(() => {}); // it may have closed meanwhile
    });
  }
  function update(next: object): void {
    command((controller, windowId) => controller.call('windows.update', windowId, next));
  }

  /** As far as the screen has room. */
  function resize(next: Size): void {
    command(async (controller, windowId) => {
      const { width, height } = await findMiddle(controller, next, windowId);
      return controller.call('windows.update', windowId, { width, height });
    });
  }

  /** The browser knows no least size. */
  function enlarge(from: Size): void {
    command(async (controller, windowId) => {
      const room = await findMiddle(controller, atLeast(from, minimumSize), windowId);
      const next = atLeast(room, from);
      if (isSameSize(next, from)) return;
      const now = performance.now();
      const again = isSameSize(from, enlarged.from) && now - enlarged.at < PUT_BACK_MS;
      // Whoever pauses before letting go of the frame puts it back too, but only once.
      if (again && enlarged.again) return;
      enlarged = { from, at: now, again };
      await controller.call('windows.update', windowId, next);
    });
  }

  function showTitle(): void {
    const text = JSON.stringify(title || NO_TITLE);
    page.run(`document.title = ${text}`).catch(() => {}); // the next document shows it
  }

  function showIcon(): void {
    if (options.icon !== undefined) page.run(iconScript(options.icon)).catch(() => {});
  }

  function boundsChanged(info: BrowserWindowInfo): void {
    seen ||= visible && info.state !== 'minimized';
    if (!seen) return;
    const earlier = state;
    state = info.state;
    if (state === 'minimized') {
      if (earlier !== 'minimized') events.emit('minimized', undefined);
      return;
    }
    if (earlier === 'minimized') events.emit('restored', undefined);
    if ((state === 'fullscreen') !== (earlier === 'fullscreen')) {
      events.emit('full-screen', state === 'fullscreen');
    }
    clearTimeout(rest);
    rest = setTimeout(() => void settle(info), REST_MS).unref();
  }

  async function settle({ width, height, left, top }: BrowserWindowInfo): Promise<void> {
    const allowed = atLeast({ width, height }, minimumSize);
    if (state === 'normal') corner = { left, top };
    if (state === 'normal' && !isSameSize(allowed, { width, height })) enlarge({ width, height });
    size = allowed;
    contentSize = await page.run<Size>('({ width: innerWidth, height: innerHeight })').catch(() => allowed);
  }

  function focusChanged(next: boolean): void {
    if (next === focused) return;
    focused = next;
    events.emit(focused ? 'focus' : 'blur', undefined);
  }

  function change(wanted: Parameters<AppWindow['change']>[0]): void {
    minimumSize = wanted.minimumSize ?? minimumSize;
    const next = atLeast(wanted.size ?? size, minimumSize);
    if (!isSameSize(next, size)) {
      size = next;
      resize(next);
    }
    if (wanted.title !== undefined) {
      title = wanted.title;
      showTitle();
    }
  }

  function act(action: Parameters<AppWindow['act']>[0]): void {
    if (action === 'close') {
      closable.close();
    } else if (action === 'minimize' || action === 'maximize') {
      update({ state: `${action}d` });
    } else if (action === 'restore') {
      update({ state: 'normal', focused: true });
    } else if (action === 'center') {
      command(async (controller, id) =>
        controller.call('windows.update', id, await findPlace(controller, size, id)),
      );
    } else if (action === 'show' && !visible) {
      visible = true;
      update({ state: 'normal', focused: true });
      events.emit('shown', undefined);
    } else if (visible) {
      update(state === 'minimized' ? { state: 'normal', focused: true } : { focused: true });
    }
  }

  const window: AppWindow = Object.freeze({
    page: page.page,
    get closed() {
      return closed;
    },
    on: events.on,
    state: () => ({
      visible,
      minimized: visible && state === 'minimized',
      maximized: state === 'maximized',
      fullScreen: state === 'fullscreen',
      size,
      contentSize,
    }),
    change,
    act,
    addView: parts.addView,
    removeView: parts.removeView,
  });
  life.windowOpened(closable);

  return Object.freeze({
    window,
    page,
    get shell() {
      return shell;
    },
    open,
    focusChanged,
    boundsChanged,
  });
}

function isSameSize(one: Size, other: Size): boolean {
  return one.width === other.width && one.height === other.height;
}

/** Like every window that the browser opens by itself, that of the tools is too small to be seen. */
async function openDeveloperTools({ browser }: DevToolsConnection, page: string): Promise<void> {
  const { targetId } = await browser.send('Target.openDevTools', { targetId: page });
  const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
  await browser.send('Browser.setWindowBounds', { windowId, bounds: { width: 1000, height: 700 } });
}
