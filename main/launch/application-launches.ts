import { bidiIsolate } from '#localization/bidi-isolate.ts';
import type { DesktopRuntime } from '#runtime/port.ts';
import type { ApplicationWindows, NewWindowOptions } from '../windows/application-windows.ts';
import { findMissingFolder, handleSecondInstanceLaunch } from './launch-intent.ts';
import type { NativeTranslator } from '../localization/native-catalog-loader.ts';
import type { WorkspaceNavigation } from '../projects/navigation/workspace-navigation.ts';

/**
 * Answers later launches with a window. Those that arrive before the first window is there wait until `begin`, and are
 * then handled in order.
 */
export function followLaunches(dependencies: {
  runtime: Pick<DesktopRuntime, 'on' | 'facts' | 'dialogs'>;
  windows: Pick<ApplicationWindows, 'all' | 'createWindow' | 'createOrRevealWindow' | 'getLastFocusedWindow'>;
  navigation: Pick<WorkspaceNavigation, 'openWorkspaceInNewWindow'>;
  t: NativeTranslator;
  refreshSystemLanguages(): Promise<unknown>;
  lastFolders(): Promise<NewWindowOptions>;
}): {
  /** `missingFolder` is what the first launch has asked for in vain. */
  begin(missingFolder: string | null): void;
} {
  const { runtime, windows, navigation, t, refreshSystemLanguages, lastFolders } = dependencies;
  const begun = Promise.withResolvers<void>();
  let last: Promise<unknown> = begun.promise;

  /** One that fails must not take the answers to all later ones with it. */
  function answerInTurn(answer: () => Promise<unknown>): void {
    last = last.then(answer).catch((error: unknown) => {
      console.error('Unable to reveal the last focused marrovek window:', error);
    });
  }

  /** Whoever named a folder would wonder why another window, or the home screen, is all that comes. */
  function tellUnopened(folder: string): void {
    const box = {
      kind: 'warning',
      buttons: [t('native.update.manual.ok')],
      default: 0,
      cancel: 0,
      message: t('native.launch.unopened.message', { path: bidiIsolate(folder) }),
      detail: t('native.launch.unopened.detail'),
    } as const;
    runtime.dialogs.ask(box, windows.getLastFocusedWindow()).catch((error: unknown) => {
      console.error('Unable to tell that a folder was not opened:', error);
    });
  }

  runtime.on('second-launch', ({ handOver, argv, folder }) =>
    answerInTurn(async () => {
      const commandLine = { argv, workingDirectory: folder, isPackaged: runtime.facts.packaged };
      const { status, workspacePath } = await handleSecondInstanceLaunch({
        ...commandLine,
        launchIntent: handOver,
        openWorkspaceInNewWindow: navigation.openWorkspaceInNewWindow,
        revealOrCreateWindow: windows.createOrRevealWindow,
        reportError: (message, error) => console.error(message, error),
      });
      const unopened =
        status === 'opened-workspace' ? null : (workspacePath ?? findMissingFolder(commandLine));
      if (unopened !== null) tellUnopened(unopened);
    }),
  );
  runtime.on('activated', () =>
    answerInTurn(async () => {
      refreshSystemLanguages().catch((error: unknown) => {
        console.warn('Unable to refresh the system language preference:', error);
      });
      if (windows.all().length > 0) await windows.createOrRevealWindow();
      else await windows.createWindow(await lastFolders());
    }),
  );
  return {
    begin(missingFolder) {
      begun.resolve();
      if (missingFolder !== null) tellUnopened(missingFolder);
    },
  };
}
