import { setTimeout as delay } from 'node:timers/promises';
import { canonicalizeWorkspacePath } from '#local-api/workspace/canonical-folder.ts';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import type { DesktopRuntime } from '#runtime/port.ts';
import type { DesktopLocaleService } from '../localization/desktop-locale-service.ts';
import type { Projects } from '../projects/projects.ts';
import type { Windows } from '../windows/windows.ts';
import { setDevelopmentDockIcon } from './app-image.ts';
import { findMissingFolder, handleSecondInstanceLaunch, type DesktopLaunchIntent } from './launch-intent.ts';
import { takeWindows } from './windows-again.ts';

interface LaunchesSetup {
  readonly runtime: DesktopRuntime;
  readonly locale: DesktopLocaleService;
  readonly windows: Windows;
  readonly projects: Projects;
  readonly iconPath: string | null;
  readonly launchIntent: DesktopLaunchIntent;
  /** A path on the command line that is no folder. */
  readonly missingFolder?: string | null;
}

/** For a folder on a server that does not answer: the application must end some time. */
const LONGEST_WAIT_MS = 5_000;
const LOOK_AGAIN_MS = 20;

/**
 * Answers this launch and all later ones with a window, one after another. Completes when the first window is there.
 */
export async function startLaunches(setup: LaunchesSetup): Promise<void> {
  const { runtime, locale, windows, projects, iconPath, launchIntent, missingFolder = null } = setup;
  const [windowAgain, ...othersAgain] = takeWindows();
  const firstWindow = openFirstWindow();
  let last: Promise<unknown> = firstWindow.catch(() => {});

  async function openFirstWindow(): Promise<void> {
    const folders =
      launchIntent.workspacePath === null
        ? (windowAgain ?? (await projects.lastFolders()))
        : { initialWorkspacePath: await canonicalizeWorkspacePath(launchIntent.workspacePath) };
    setDevelopmentDockIcon({ facts: runtime.facts, extras: runtime.extras, image: iconPath });
    await windows.createWindow(folders);
  }

  /** One that fails must not take the answers to all later ones with it. */
  function answerInTurn(answer: () => Promise<unknown>): void {
    last = last
      .then(awaitClosings)
      .then(answer)
      .catch((error: unknown) => {
        console.error('Unable to reveal the last focused marrovek window:', error);
      });
  }

  /** A window that is about to close would be the answer, and then be gone. */
  async function awaitClosings(): Promise<void> {
    while (windows.isAnyClosing()) await delay(LOOK_AGAIN_MS);
  }

  /** Without this message, the user would wonder why the window does not show the folder that they named. */
  function tellUnopened(folder: string): void {
    const box = {
      kind: 'warning',
      buttons: [locale.t('native.update.manual.ok')],
      default: 0,
      cancel: 0,
      message: locale.t('native.launch.unopened.message', { path: bidiIsolate(folder) }),
      detail: locale.t('native.launch.unopened.detail'),
    } as const;
    runtime.dialogs.ask(box, windows.getLastFocusedWindow()).catch((error: unknown) => {
      console.error('Unable to tell that a folder was not opened:', error);
    });
  }

  // A window may be on its way while the last one closes: the start that has wished for it has ended already.
  windows.quitting.join({
    closeAll: () => Promise.race([last, delay(LONGEST_WAIT_MS, undefined, { ref: false })]),
  });
  runtime.on('second-launch', ({ handOver, argv, folder }) =>
    answerInTurn(async () => {
      const commandLine = { argv, workingDirectory: folder, isPackaged: runtime.facts.packaged };
      const { status, workspacePath } = await handleSecondInstanceLaunch({
        ...commandLine,
        launchIntent: handOver,
        openWorkspaceInNewWindow: projects.openWorkspaceInNewWindow,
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
      locale.refreshSystemLanguages().catch((error: unknown) => {
        console.warn('Unable to refresh the system language preference:', error);
      });
      if (windows.all().length > 0) await windows.createOrRevealWindow();
      else await windows.createWindow(await projects.lastFolders());
    }),
  );

  for (const folders of othersAgain) answerInTurn(() => windows.createWindow(folders));
  await firstWindow;
  if (missingFolder !== null) tellUnopened(missingFolder);
}
