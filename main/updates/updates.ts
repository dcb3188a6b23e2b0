/*
 * Assembles the update service and ties it to the life of the application. The configuration and
 * the saved preference decide how it starts, the feed and the installed versions do its looking
 * and preparing, and the page bridge carries states to the windows and requests back. A restart is
 * a remembered environment followed by a quit: once the runtime has ended, the prepared version
 * becomes the next one, and a new process is started at exit if one was asked for.
 */
import { spawn } from 'node:child_process';
import path from 'node:path';
import { createInstalledVersions } from '#local-api/updates/installed-versions.ts';
import { readReleaseFeed } from '#local-api/updates/release-feed.ts';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import type { DesktopRuntime } from '#runtime/port.ts';
import { codedError } from '#shared/coded-error.ts';
import type { DesktopBuildInfo } from '#shared/desktop/desktop-build-identity.ts';
import { updateBridge } from '#shared/updates/update-bridge.ts';
import { createDesktopImmutableReleasePrefix } from '#shared/desktop/distribution-contract.ts';
import type { PublishedRelease } from '#shared/updates/published-release.ts';
import type { UpdateBlocker } from '#shared/updates/update-state.ts';
import type { ReleaseSettings } from '../launch/release-settings.ts';
import { rememberWindows } from '../launch/windows-again.ts';
import type { DesktopLocaleService } from '../localization/desktop-locale-service.ts';
import { answerRequests, tellWindows } from '../page-bridge.ts';
import type { Platform } from '../platform/platform.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import type { Windows } from '../windows/windows.ts';
import { createNativeUpdateMenuAction } from './native-update-menu-action.ts';
import { resolveDesktopUpdateConfiguration } from './update-configuration.ts';
import { createUpdateLog } from './update-log.ts';
import { createDesktopUpdatePreferenceStore } from './update-preference-store.ts';
import { createUpdateService } from './update-service.ts';

interface UpdatesSetup {
  readonly runtime: DesktopRuntime;
  readonly settings: ReleaseSettings;
  readonly ipc: TrustedIpcMain;
  readonly buildInfo: DesktopBuildInfo;
  readonly appName: string;
  readonly userDataPath: string;
  readonly platform: Platform;
  readonly locale: DesktopLocaleService;
  readonly windows: Windows;
}

export interface Updates {
  /** For the application's menu. */
  checkFromMenu(): Promise<void>;
}

export async function startUpdates(setup: UpdatesSetup): Promise<Updates> {
  const { runtime, settings, ipc, buildInfo, appName, userDataPath, windows } = setup;
  const { packaged, folders } = runtime.facts;
  const { t } = setup.locale;
  const { target } = setup.platform;
  const { channel } = buildInfo;
  // No environment is passed, so the variables of this process apply.
  const { feedUrl, disabled } = resolveDesktopUpdateConfiguration({ packaged, buildInfo, target, settings });
  const versions = createInstalledVersions(folders.application);
  const preferences = createDesktopUpdatePreferenceStore(
    path.join(userDataPath, 'desktop-update-preferences.json'),
  );
  /** What the next start is told; null when the user only quits. */
  let restart: NodeJS.ProcessEnv | null = null;

  // A packaged application with a feed still starts disabled when its folder has an obstacle. A
  // build from sources that tries a feed is not tested for one until `prepare`.
  const service = createUpdateService({
    buildInfo,
    disabled: disabled ?? (packaged ? versions.findObstacle() : null),
    ...(await preferences.read()),
    persistAutomaticallyDownloadUpdates: (automaticallyDownloadUpdates) =>
      preferences.write({ automaticallyDownloadUpdates }),
    async findRelease(signal) {
      // The feed can't be null here: the configuration gives a failure whenever it is, and a
      // disabled service runs no step.
      const feed = { url: feedUrl!, publicKeys: settings.updateKeys, channel, target };
      const release = await readReleaseFeed(feed, signal);
      // A refused version is reported as no release, so the service ends at `not-available` and
      // does not load it.
      return versions.isRefused(release.version) ? null : release;
    },
    async prepare(release, progress) {
      // Asked again, because the answer may have changed since the start. The coded error reaches
      // the windows as the message and code of the state.
      const obstacle = versions.findObstacle();
      if (obstacle) throw codedError(obstacle.code!, obstacle.message);
      await versions.prepare(release, addressOf(release), progress);
    },
    listRestartBlockers: windows.quitting.listRestartBlockers,
    confirmRestartWithBlockers,
    restart() {
      // The windows have to be remembered while they are open, hence before the quit that closes
      // them.
      restart = rememberWindows(windows);
      runtime.quit();
    },
    onChanged: (state) => tellWindows(runtime, updateBridge.onUpdateStateChanged, state),
    log: createUpdateLog(path.join(userDataPath, 'updates.log')),
  });

  /** Releases lie beside each other; which one is the latest, the feed says. */
  function addressOf({ tag, artifact }: PublishedRelease): string {
    // The folder follows from the release's tag, the channel and the target; the feed contributes
    // the tag and the file name, while the server comes from the settings.
    const folder = createDesktopImmutableReleasePrefix({ releaseTag: tag, channel, target });
    return `${settings.updateAddress}/${folder}/${artifact.name}`;
  }

  async function confirmRestartWithBlockers(
    version: string,
    blockers: readonly UpdateBlocker[],
  ): Promise<boolean> {
    // A blocker with the label `1 terminal` and no detail gives the line `• 1 terminal`.
    const lines = blockers.map(({ label, detail }) => `• ${detail ?? label}`);
    const answer = await runtime.dialogs.ask(
      {
        kind: 'warning',
        buttons: [t('native.update.confirm.cancel'), t('native.update.confirm.proceed')],
        default: 0,
        cancel: 0,
        title: t('native.update.confirm.title'),
        message: t('native.update.confirm.message', { version: bidiIsolate(version) }),
        detail: `${t('native.update.confirm.detail')}\n\n${lines.join('\n')}`,
      },
      windows.getLastFocusedWindow(),
    );
    // The answer is the index of a button: 1 proceeds, and 0 is both the default and what
    // cancelling gives.
    return answer === 1;
  }

  // Quitting ends the background looks and aborts a running download through `dispose`.
  windows.quitting.join({
    closeAll: service.dispose,
    stay() {
      // Otherwise a later plain quit would start the application again.
      restart = null;
      service.stay();
    },
  });
  // Every text is saved now. Whoever only quits also finds the new version at the next start.
  runtime.on('ended', () => {
    const { status, availableVersion } = service.getState();
    // In these states a version has been prepared completely; after an aborted download there is
    // nothing to switch to.
    if (!['downloaded', 'blocked', 'installing'].includes(status)) return;
    try {
      versions.switchTo(availableVersion!);
    } catch (error) {
      console.error('The next start is one of the old version:', error);
    }
    // Also reached when the switch has failed, so that whoever asked for a restart gets the
    // application back, if only the old version. The remembered entries win over those of this
    // process. An exit handler can do synchronous work only, which is enough for the spawn.
    if (restart) process.once('exit', () => startAgain(versions.starter, { ...process.env, ...restart }));
  });
  // Listening begins when the window is opened, before its page loads, so the first load is not
  // missed.
  if (packaged) windows.join({ opened: ({ page }) => void page.on('loaded', versions.confirm) });

  answerRequests(ipc, updateBridge, {
    getUpdateState: service.getState,
    checkForUpdates: service.checkForUpdates,
    downloadUpdate: service.downloadUpdate,
    updateNow: service.updateNow,
    installUpdate: service.installDownloadedUpdate,
    // The value goes on as it came from the page; the service itself insists on a boolean.
    setAutomaticallyDownloadUpdates: (_event, { enabled }) =>
      service.setAutomaticallyDownloadUpdates(enabled),
  });
  // The first look follows after 15 seconds, and none at all when updates are disabled.
  service.start();
  return Object.freeze({
    checkFromMenu: createNativeUpdateMenuAction({
      appName,
      dialogs: runtime.dialogs,
      getOwnerWindow: windows.getLastFocusedWindow,
      service,
      t,
    }),
  });
}

/** It outlives this process, and the folder of this version. */
function startAgain(program: string, env: NodeJS.ProcessEnv): void {
  // Detached and without shared streams, the child does not depend on its parent, and the root as
  // working directory keeps it out of a version's folder.
  spawn(program, { detached: true, stdio: 'ignore', cwd: '/', env }).unref();
}
