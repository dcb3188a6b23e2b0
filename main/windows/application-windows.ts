import path from 'node:path';
import type { AppWindow, DesktopRuntime, Page } from '#runtime/port.ts';
import { FALLBACK_SUB_THEME_FIRST_PAINT } from '#shared/appearance/sub-theme-first-paint.ts';
import { windowBridge } from '#shared/windows/window-bridge.ts';
import { tellPage } from '../page-bridge.ts';
import type { WindowChrome } from '../platform/window-chrome.ts';
import { DESKTOP_WINDOW_MIN_HEIGHT, DESKTOP_WINDOW_MIN_WIDTH } from './window-layout-contract.ts';
import { WindowWorkspaceState, type FolderEntry } from './window-workspace-state.ts';

/** A service that keeps something for each window. Services are told in the order in which they have joined. */
export interface WindowCompanion {
  /** The window exists; its page has loaded nothing yet. */
  opened?(window: AppWindow): void;
  focused?(window: AppWindow): void;
  blurred?(window: AppWindow): void;
  /** The window shows these folders from now on; none on its home screen, and when it has closed. */
  foldersChanged?(window: AppWindow, folders: readonly FolderEntry[]): void;
  /** Ends what runs for the window, which closes after that; false when something did not end. */
  closing?(window: AppWindow): Promise<boolean>;
  /** Another document has replaced the page's, or its process has died: nobody is left who asked for anything. */
  documentGone?(window: AppWindow): void;
  /** The page will not come back, although its window may still be there. */
  pageDestroyed?(window: AppWindow): void;
  closed?(window: AppWindow): void;
}

export interface NewWindowOptions {
  initialWorkspaceId?: string | null;
  initialWorkspacePaths?: readonly unknown[];
  initialWorkspacePath?: unknown;
}

export interface ApplicationWindows {
  join(companion: WindowCompanion): void;
  /** Completes once the page has been loaded or has failed to load. */
  createWindow(options?: NewWindowOptions): Promise<AppWindow>;
  /** The last focused window, brought to the front, else a new one. */
  createOrRevealWindow(): Promise<AppWindow>;
  revealWindow(window: AppWindow | null): void;
  getLastFocusedWindow(): AppWindow | null;
  /** Every open window, the oldest first. */
  all(): readonly AppWindow[];
  /** The open window whose page has this id. */
  find(pageId: number): AppWindow | null;
  /** The window of the page that asks, else the one that the user looks at. */
  getDialogOwnerWindow(page: Page | null): AppWindow | null;
  /** What the window shows; nothing when it has closed. */
  getWindowState(window: AppWindow): WindowWorkspaceState;
  /** Has everybody end what runs for the window; false when something did not end. */
  endTasks(window: AppWindow): Promise<boolean>;
}

interface WindowDependencies {
  runtime: Pick<DesktopRuntime, 'openWindow' | 'colorMode'>;
  appName: string;
  applicationUrl: string;
  bridge: string;
  /** Asked for each window. */
  bridgeArguments: () => readonly string[];
  icon: string | null;
  developerTools: boolean;
  chrome: WindowChrome;
  /** The system's languages may have changed since the last window. */
  refreshSystemLanguages(): Promise<unknown>;
}

export function createApplicationWindows(dependencies: WindowDependencies): ApplicationWindows {
  const { runtime, appName, chrome } = dependencies;
  const companions: WindowCompanion[] = [];
  const windowsById = new Map<number, AppWindow>();
  const windowStateById = new Map<number, WindowWorkspaceState>();
  let lastFocusedWindowId: number | null = null;

  async function createWindow(options: NewWindowOptions = {}): Promise<AppWindow> {
    await dependencies.refreshSystemLanguages().catch((error: unknown) => {
      console.warn('Unable to refresh the system language preference:', error);
    });
    const window = runtime.openWindow({
      session: 'default',
      bridge: dependencies.bridge,
      bridgeArguments: dependencies.bridgeArguments(),
      allow: [
        'webgl',
        'page-dialogs',
        ...(dependencies.developerTools ? (['developer-tools'] as const) : []),
      ],
      size: { width: 1280, height: 840 },
      minimumSize: { width: DESKTOP_WINDOW_MIN_WIDTH, height: DESKTOP_WINDOW_MIN_HEIGHT },
      title: appName,
      background: FALLBACK_SUB_THEME_FIRST_PAINT[runtime.colorMode() ? 'dark' : 'light'].background,
      ...(dependencies.icon === null || chrome.supportsDockIcon ? {} : { icon: dependencies.icon }),
      titleBar: chrome.mode === 'overlay' ? 'page' : 'system',
    });
    const { page } = window;
    windowsById.set(page.id, window);
    windowStateById.set(
      page.id,
      new WindowWorkspaceState({
        initialWorkspaceId: options.initialWorkspaceId ?? null,
        initialWorkspacePaths: initialFolderPaths(options),
        onFoldersChanged(folders) {
          refreshTitle(window);
          tell((companion) => companion.foldersChanged?.(window, folders));
        },
      }),
    );
    lastFocusedWindowId = page.id;
    tell((companion) => companion.opened?.(window));
    followWindow(window);
    followPage(window, page);
    await page.load(dependencies.applicationUrl).catch((error: unknown) => {
      console.error('marrovek failed to open renderer:', error);
    });
    revealWindow(window);
    return window;
  }

  function followWindow(window: AppWindow): void {
    const { page } = window;
    window.on('ready', () => revealWindow(window));
    window.on('focus', () => {
      chrome.reapplyNativeWindowChrome(window);
      markFocused(window);
      tell((companion) => companion.focused?.(window));
    });
    window.on('blur', () => tell((companion) => companion.blurred?.(window)));
    window.on('full-screen', (fullScreen) => {
      refreshTitle(window);
      tellPage(page, windowBridge.onWindowChromeStateChanged, { fullScreen });
      if (!fullScreen) chrome.reapplyNativeWindowChrome(window);
    });
    window.on('shown', () => chrome.reapplyNativeWindowChrome(window));
    window.on('restored', () => chrome.reapplyNativeWindowChrome(window));
    window.on('closed', () => {
      windowStateById.get(page.id)?.releaseFolders();
      tell((companion) => companion.closed?.(window));
      windowsById.delete(page.id);
      windowStateById.delete(page.id);
      if (lastFocusedWindowId === page.id) lastFocusedWindowId = getLastFocusedWindow()?.page.id ?? null;
    });
  }

  function followPage(window: AppWindow, page: Page): void {
    const documentGone = () => tell((companion) => companion.documentGone?.(window));
    page.on('loaded', ({ address }) => {
      console.info('marrovek renderer finished loading:', address);
    });
    page.on('load-failed', ({ code, description, address }) => {
      const details = { errorCode: code, errorDescription: description, validatedURL: address };
      console.error('marrovek renderer failed to load:', details);
      revealWindow(window); // so that the user can see and close it
    });
    page.on('console', ({ level, message, line, source }) => {
      console.info('marrovek renderer console:', { level, message, line, sourceId: source });
    });
    page.on('bridge-failed', ({ message, stack }) => {
      console.error('marrovek bridge failed:', dependencies.bridge, message, stack);
    });
    page.on('navigating', ({ sameDocument }) => {
      if (!sameDocument) documentGone();
    });
    page.on('crashed', (details) => {
      console.error('marrovek renderer process gone:', details);
      documentGone();
    });
    page.on('destroyed', () => tell((companion) => companion.pageDestroyed?.(window)));
  }

  /** What one service keeps must not stay because another one failed. */
  function tell(event: (companion: WindowCompanion) => void): void {
    for (const companion of companions) {
      try {
        event(companion);
      } catch (error) {
        console.error('A service failed to follow a window:', error);
      }
    }
  }

  async function endTasks(window: AppWindow): Promise<boolean> {
    const ended = await Promise.all(companions.map(async (companion) => companion.closing?.(window) ?? true));
    return ended.every(Boolean);
  }

  function revealWindow(window: AppWindow | null): void {
    if (!window || window.closed) return;
    const state = window.state();
    if (state.minimized) window.act('restore');
    if (!state.visible) {
      window.act('show');
      window.act('center');
    }
    window.act('focus');
    markFocused(window);
    chrome.focusApplication();
  }

  function markFocused(window: AppWindow): void {
    lastFocusedWindowId = window.page.id;
    windowStateById.get(window.page.id)?.markFocused();
  }

  function getLastFocusedWindow(): AppWindow | null {
    const last = lastFocusedWindowId === null ? null : find(lastFocusedWindowId);
    const focusedAt = (window: AppWindow) => windowStateById.get(window.page.id)?.lastFocusedAt ?? 0;
    return last ?? all().toSorted((one, other) => focusedAt(other) - focusedAt(one))[0] ?? null;
  }

  async function createOrRevealWindow(): Promise<AppWindow> {
    const window = getLastFocusedWindow();
    if (!window) return createWindow();
    revealWindow(window);
    return window;
  }

  function all(): readonly AppWindow[] {
    return [...windowsById.values()].filter((window) => !window.closed);
  }

  function find(pageId: number): AppWindow | null {
    const window = windowsById.get(pageId);
    return window && !window.closed ? window : null;
  }

  function getWindowState(window: AppWindow): WindowWorkspaceState {
    return windowStateById.get(window.page.id) ?? new WindowWorkspaceState();
  }

  /** Names the window after its primary folder; a window in full screen has no title. */
  function refreshTitle(window: AppWindow): void {
    if (window.closed) return;
    const folder = getWindowState(window).primaryWorkspace;
    const title = folder ? `${appName} - ${folder.name}` : appName;
    window.change({ title: window.state().fullScreen ? '' : title });
  }

  function getDialogOwnerWindow(page: Page | null): AppWindow | null {
    return (page && find(page.id)) ?? getLastFocusedWindow();
  }

  return Object.freeze({
    join: (companion: WindowCompanion) => void companions.push(companion),
    createWindow,
    createOrRevealWindow,
    revealWindow,
    getLastFocusedWindow,
    all,
    find,
    getDialogOwnerWindow,
    getWindowState,
    endTasks,
  });
}

function initialFolderPaths(options: NewWindowOptions): readonly string[] {
  return (options.initialWorkspacePaths ?? [options.initialWorkspacePath])
    .filter((folder) => typeof folder === 'string')
    .filter((folder) => folder.trim() !== '')
    .map((folder) => path.resolve(folder));
}
