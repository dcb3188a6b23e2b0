import path from 'node:path';
import type { AppWindow, DesktopRuntime, Page } from '#runtime/port.ts';
import { FALLBACK_SUB_THEME_FIRST_PAINT } from '#shared/appearance/sub-theme-first-paint.ts';
import { git } from '#shared/git/git-families.ts';
import { windowBridge } from '#shared/windows/window-bridge.ts';
import { tellPage } from '../page-bridge.ts';
import type { WindowChrome } from '../platform/window-chrome.ts';
import { DESKTOP_WINDOW_MIN_HEIGHT, DESKTOP_WINDOW_MIN_WIDTH } from './window-layout-contract.ts';
import { WindowWorkspaceState } from './window-workspace-state.ts';

/** A service that keeps something for each window. The services are told in the order in which they are listed. */
export interface WindowCompanion {
  /** The window exists; its page has loaded nothing yet. */
  opened?(window: AppWindow): void;
  focused?(window: AppWindow): void;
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
  getOrCreateWindowState(window: AppWindow): WindowWorkspaceState;
  resolveWindowTitle(window: AppWindow): string;
  /** Names the window after its primary folder; a window in full screen has no title. */
  refreshTitle(window: AppWindow): void;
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
  companions: readonly WindowCompanion[];
  /** The system's languages may have changed since the last window. */
  refreshSystemLanguages(): Promise<unknown>;
}

export function createApplicationWindows(dependencies: WindowDependencies): ApplicationWindows {
  const { runtime, appName, chrome, companions } = dependencies;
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
      }),
    );
    lastFocusedWindowId = page.id;
    tell('opened', window);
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
      tell('focused', window);
      tellPage(page, git.onGitRepositoryWindowFocus, { focused: true });
    });
    window.on('blur', () => tellPage(page, git.onGitRepositoryWindowFocus, { focused: false }));
    window.on('full-screen', (fullScreen) => {
      refreshTitle(window);
      tellPage(page, windowBridge.onWindowChromeStateChanged, { fullScreen });
      if (!fullScreen) chrome.reapplyNativeWindowChrome(window);
    });
    window.on('shown', () => chrome.reapplyNativeWindowChrome(window));
    window.on('restored', () => chrome.reapplyNativeWindowChrome(window));
    window.on('closed', () => {
      tell('closed', window);
      windowsById.delete(page.id);
      windowStateById.delete(page.id);
      if (lastFocusedWindowId === page.id) lastFocusedWindowId = getLastFocusedWindow()?.page.id ?? null;
    });
  }

  function followPage(window: AppWindow, page: Page): void {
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
      if (!sameDocument) tell('documentGone', window);
    });
    page.on('crashed', (details) => {
      console.error('marrovek renderer process gone:', details);
      tell('documentGone', window);
    });
    page.on('destroyed', () => tell('pageDestroyed', window));
  }

  function tell(event: keyof WindowCompanion, window: AppWindow): void {
    for (const companion of companions) {
      try {
        companion[event]?.(window);
      } catch (error) {
        // What one service keeps must not stay because another one failed.
        console.error(`A service failed when a window was ${event}:`, error);
      }
    }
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

  function getOrCreateWindowState(window: AppWindow): WindowWorkspaceState {
    const known = windowStateById.get(window.page.id);
    if (known) return known;
    const state = new WindowWorkspaceState();
    windowStateById.set(window.page.id, state);
    return state;
  }

  function resolveWindowTitle(window: AppWindow): string {
    const folder = windowStateById.get(window.page.id)?.primaryWorkspace;
    return folder ? `${appName} - ${folder.name}` : appName;
  }

  function refreshTitle(window: AppWindow): void {
    window.change({ title: window.state().fullScreen ? '' : resolveWindowTitle(window) });
  }

  return Object.freeze({
    createWindow,
    createOrRevealWindow,
    revealWindow,
    getLastFocusedWindow,
    all,
    find,
    getOrCreateWindowState,
    resolveWindowTitle,
    refreshTitle,
  });
}

function initialFolderPaths(options: NewWindowOptions): readonly string[] {
  return (options.initialWorkspacePaths ?? [options.initialWorkspacePath])
    .filter((folder) => typeof folder === 'string')
    .filter((folder) => folder.trim() !== '')
    .map((folder) => path.resolve(folder));
}
