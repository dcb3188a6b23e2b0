/*
 * Turns second launches and activations of the running application into windows. Both listeners
 * are registered at once, but their work is only appended to the promise chain `last`. That chain
 * starts with a promise which `begin` alone resolves, so nothing runs before it is called, and
 * afterwards each answer waits for the one before.
 */
import type { DesktopRuntime } from '#runtime/port.ts';
import type { ApplicationWindows, NewWindowOptions } from './application-windows.ts';
import { handleSecondInstanceLaunch } from './launch-intent.ts';
import type { WorkspaceNavigation } from './workspace-navigation/workspace-navigation.ts';

/**
 * Answers later launches with a window. Those that arrive before the first window is there wait until `begin`, and are
 * then handled in order.
 */
export function followLaunches(dependencies: {
  runtime: Pick<DesktopRuntime, 'on' | 'facts'>;
  windows: Pick<ApplicationWindows, 'all' | 'createWindow' | 'createOrRevealWindow'>;
  navigation: Pick<WorkspaceNavigation, 'openWorkspaceInNewWindow'>;
  refreshSystemLanguages(): Promise<unknown>;
  lastFolders(): Promise<NewWindowOptions>;
}): { readonly begin: () => void } {
  const { runtime, windows, navigation, refreshSystemLanguages, lastFolders } = dependencies;
  let begin = () => {};
  // The executor runs at once, so `begin` is already the resolving function when it is returned
  // below. Calling it a second time has no effect.
  let last: Promise<unknown> = new Promise<void>((resolve) => void (begin = resolve));

  /** One that fails must not take the answers to all later ones with it. */
  function answerInTurn(answer: () => Promise<unknown>): void {
    last = last.then(answer).catch((error: unknown) => {
      console.error('Unable to reveal the last focused marrovek window:', error);
    });
  }

  runtime.on('second-launch', ({ handOver, argv, folder }) =>
    answerInTurn(() =>
      handleSecondInstanceLaunch({
        launchIntent: handOver,
        argv,
        workingDirectory: folder,
        isPackaged: runtime.facts.packaged,
        openWorkspaceInNewWindow: navigation.openWorkspaceInNewWindow,
        revealOrCreateWindow: windows.createOrRevealWindow,
        reportError: (message, error) => console.error(message, error),
      }),
    ),
  );
  runtime.on('activated', () =>
    answerInTurn(async () => {
      // Not awaited: the window does not wait for the languages, and a failure here is only a
      // warning.
      refreshSystemLanguages().catch((error: unknown) => {
        console.warn('Unable to refresh the system language preference:', error);
      });
      // Asked when this answer has its turn, so a window opened by an earlier launch in the chain
      // counts. The last folders are read only when there is no window.
      if (windows.all().length > 0) await windows.createOrRevealWindow();
      else await windows.createWindow(await lastFolders());
    }),
  );
  return { begin };
}
