/*
 * Keeps the state of one window in memory for two users: the application acts through `window`,
 * and a test acts as the user through the object around it. Both reach the same inner functions,
 * so focus, size and closing follow the same rules and emit the same events from either side. All
 * windows share one `Focus` object, and the application's life is told when the window opens and
 * when it has ended.
 */
import type { ApplicationLife } from '../application-life.ts';
import { atLeast } from '../chromium/window-place.ts';
import { createEventSource, createRefusable } from '../event-source.ts';
import type { AppWindow, ChildView, Rect, Size, WindowEvents, WindowOptions } from '../port.ts';
import type { FakePage } from './fake-page.ts';

/** What the user does with the window's frame, and what can only be seen on the screen. */
export interface FakeWindow {
  readonly window: AppWindow;
  readonly options: WindowOptions;
  readonly title: string;
  readonly background: string;
  readonly views: readonly ChildView[];
  /** Completes after the window has closed; false when a listener refused. */
  close(): Promise<boolean>;
  focus(): void;
  blur(): void;
  hide(): void;
  resize(size: Size): void;
  setFullScreen(fullScreen: boolean): void;
}

/** The one window that has the keyboard. */
export interface Focus {
  current: FakeWindow | null;
}

export function createFakeWindow(
  options: WindowOptions,
  { page }: FakePage,
  life: ApplicationLife,
  focus: Focus,
): FakeWindow {
  const events = createEventSource<WindowEvents>();
  const views = new Set<ChildView>();
  let look = { title: options.title, background: options.background, minimumSize: options.minimumSize };
  let size = atLeast(options.size, options.minimumSize);
  let visible = false;
  let minimized = false;
  let maximized = false;
  let fullScreen = false;
  let closing = false;
  let closed = false;

  // Whichever event comes first takes off both listeners, so "ready" is emitted once even if a
  // failed load is followed by a good one.
  const endReady = [page.on('loaded', becomeReady), page.on('load-failed', becomeReady)];
  function becomeReady(): void {
    for (const off of endReady) off();
    events.emit('ready', undefined);
  }

  // Views lie over one document, and end with it.
  page.on('navigating', ({ sameDocument }) => sameDocument || endViews());
  page.on('crashed', endViews);
  page.on('destroyed', endViews);
  // Closes the pages of the views still attached; one that was taken off with `removeView` is left
  // open.
  function endViews(): void {
    for (const view of views) view.page.close();
    views.clear();
  }

  const closable = {
    // `closing` is set only after the listeners have agreed, so a refused window can be asked
    // again. Once it is set, further calls answer true without another "closing" event. The end
    // waits for a microtask, so `closed` is still false when this returns.
    close(): boolean {
      if (closing) return true;
      const asked = createRefusable({});
      events.emit('closing', asked.event);
      if (asked.isRefused()) return false;
      closing = true;
      queueMicrotask(endWindow);
      return true;
    },
  };

  // The blur comes while the window still counts as open. `closed` is set before its event, so
  // listeners no longer find the window among the open ones, and the life hears of it last.
  function endWindow(): void {
    blur();
    closed = true;
    visible = false;
    page.close();
    events.emit('closed', undefined);
    life.windowClosed(closable);
  }

  // A hidden window cannot take the focus, and a minimized one is restored first. The former
  // holder emits "blur" before this window emits "focus", so two windows do not hold it together.
  function takeFocus(): void {
    if (!visible) return;
    restoreMinimized();
    if (focus.current === fake) return;
    focus.current?.blur();
    focus.current = fake;
    events.emit('focus', undefined);
  }

  function blur(): void {
    if (focus.current !== fake) return;
    focus.current = null;
    events.emit('blur', undefined);
  }

  function show(): void {
    if (!visible) {
      visible = true;
      events.emit('shown', undefined);
    }
    // Has to follow `visible = true`, because `takeFocus` returns at once for a hidden window.
    takeFocus();
  }

  function minimize(): void {
    if (minimized) return;
    minimized = true;
    events.emit('minimized', undefined);
    blur();
  }

  // The result tells "restore" whether it is used up: a window both maximized and minimized first
  // comes back maximized, and only a second "restore" ends that.
  function restoreMinimized(): boolean {
    if (!minimized) return false;
    minimized = false;
    events.emit('restored', undefined);
    return true;
  }

  function resize(next: Size): void {
    size = atLeast(next, look.minimumSize);
  }

  const window: AppWindow = Object.freeze({
    page,
    get closed() {
      return closed;
    },
    on: events.on,
    state: () => ({ visible, minimized, maximized, fullScreen, size, contentSize: size }),
    change(change: Parameters<AppWindow['change']>[0]) {
      if (closed) return;
      look = { ...look, ...change };
      // Runs even without a new size, because the change may have raised the minimum above the
      // present one.
      resize(change.size ?? size);
    },
    act(action: Parameters<AppWindow['act']>[0]) {
      if (closed) return;
      if (action === 'show') show();
      else if (action === 'focus') takeFocus();
      else if (action === 'minimize') minimize();
      else if (action === 'maximize') maximized = true;
      else if (action === 'close') closable.close();
      else if (action === 'restore' && !restoreMinimized()) maximized = false;
    },
    addView: (view: ChildView) => void views.add(view),
    removeView: (view: ChildView) => void views.delete(view),
  });

  const fake: FakeWindow = Object.freeze({
    window,
    options,
    get title() {
      return look.title;
    },
    get background() {
      return look.background;
    },
    get views() {
      // A copy, so a list read earlier does not change with later views.
      return [...views];
    },
    async close() {
      const allowed = closable.close();
      // `endWindow` was queued before this await, and microtasks run in order, so the window has
      // ended when the method goes on.
      await Promise.resolve();
      return allowed;
    },
    focus: takeFocus,
    blur,
    hide() {
      if (!visible) return;
      // Gives up the focus before the window disappears, so "blur" comes before "hidden".
      blur();
      visible = false;
      events.emit('hidden', undefined);
    },
    resize,
    setFullScreen(value: boolean) {
      if (fullScreen === value) return;
      fullScreen = value;
      events.emit('full-screen', value);
    },
  });
  life.windowOpened(closable);
  return fake;
}

export function createFakeView({ page }: FakePage): { view: ChildView; isShown(): boolean } {
  let area: Rect = { x: 0, y: 0, width: 0, height: 0 };
  let shown = false;
  const view: ChildView = Object.freeze({
    page,
    // Copied, so the caller may reuse its rectangle without moving the view.
    place: (next: Rect) => void (area = { ...next }),
    area: () => area,
    show: (visible: boolean) => void (shown = visible),
  });
  // Reports the last `show` call alone, whether or not the view was added to a window.
  return { view, isShown: () => shown };
}
