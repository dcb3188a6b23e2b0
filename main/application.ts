/*
 * Wires the main process together: it creates the request channel, starts the features one by one
 * and passes on what each returns to those that need it. Most results are constants used further
 * down, so moving a call above its sources breaks it. Two callbacks, `onCloned` and
 * `onThemesOffered`, point the other way and reach constants assigned later. Some features start
 * only under a condition, and the first window is opened after all of them.
 */
import path from 'node:path';
import type { DesktopRuntime } from '#runtime/port.ts';
import type { DesktopBuildInfo } from '#shared/desktop/desktop-build-identity.ts';
import { startAgentActivation } from './agents/activation/activation.ts';
import { startBuiltInAgent } from './agents/built-in-agent.ts';
import { startAgentConversations } from './agents/conversations/agent-conversations.ts';
import { startInstalledAgents } from './agents/installed/installed-agents.ts';
import { startModelConnections } from './agents/models/model-connections.ts';
import { startAppearance } from './appearance/appearance.ts';
import { startFeedback } from './feedback/feedback.ts';
import { startFiles } from './files/files.ts';
import { startCloudAccount } from './cloud/account/account.ts';
import { startCloudPublishing } from './cloud/publishing/publishing.ts';
import { startAutoCommit } from './git/auto-commit/auto-commit.ts';
import { startGit } from './git/git.ts';
import { startItemHosts } from './item-hosts/item-hosts.ts';
import type { DesktopLaunchIntent } from './launch/launch-intent.ts';
import { offersFeature } from './launch/release-features.ts';
import { readReleaseSettings } from './launch/release-settings.ts';
import { startLaunches } from './launch/launches.ts';
import { keepMenuEntry } from './launch/menu-entry.ts';
import { startLocalization } from './localization/localization.ts';
import { startPlatform } from './platform/platform.ts';
import { startApps } from './previews/apps/apps.ts';
import { startDatabases } from './previews/databases/databases.ts';
import { startDiagrams } from './previews/diagrams/diagrams.ts';
import { startWebEmbeds } from './previews/web-embeds/web-embeds.ts';
import { startProjects } from './projects/projects.ts';
import { startTelemetry } from './telemetry/telemetry.ts';
import { startTerminals } from './terminals/terminals.ts';
import { createTrustedIpcMain } from './trusted-ipc.ts';
import { startNativeMenu } from './windows/menus/native-menu.ts';
import { startUpdates } from './updates/updates.ts';
import { startWindows } from './windows/windows.ts';

/**
 * Handed on whole to `startLaunches` at the end, which is why `launchIntent` and `missingFolder`
 * are not read here.
 */
export interface ApplicationSetup {
  readonly runtime: DesktopRuntime;
  readonly buildInfo: DesktopBuildInfo;
  readonly appName: string;
  readonly userDataPath: string;
  readonly iconPath: string | null;
  readonly launchIntent: DesktopLaunchIntent;
  /** A path on the command line that is no folder. */
  readonly missingFolder?: string | null;
  readonly developerTools?: boolean;
}

/**
 * Starts each feature, in the order in which they need each other, and opens the first window. A feature is handed the
 * features that it uses; what happens to windows and projects, and when the application quits, it learns by joining
 * them. Completes when the first window is there.
 */
export async function startApplication(setup: ApplicationSetup): Promise<void> {
  const { runtime, buildInfo, appName, userDataPath, iconPath, developerTools = false } = setup;
  const applicationUrl = runtime.pageAddress('index.html');
  // One channel for all features, bound to the address of the application's page; it has to exist
  // before the first of them is started.
  const ipc = createTrustedIpcMain(runtime.requests, applicationUrl);

  const platform = startPlatform({ runtime, ipc, buildInfo });
  // Awaited because the windows and many later features take the finished `locale`.
  const locale = await startLocalization({ runtime, ipc, userDataPath });
  const windows = startWindows({
    runtime,
    ipc,
    applicationUrl,
    appName,
    iconPath,
    developerTools,
    platform,
    locale,
  });
  // May be missing. Publishing is then not started, while the model connections below are handed
  // the missing account and start all the same.
  const account = startCloudAccount({ runtime, ipc, userDataPath, locale, platform, windows });
  const projects = startProjects({
    runtime,
    ipc,
    userDataPath,
    locale,
    windows,
    // `git` needs `projects` and is therefore assigned only after this call. The arrow function
    // delays the access; calling it before `startGit` has returned would throw a ReferenceError.
    onCloned: (projectPath) => git.noteRemoteUse(projectPath),
  });
  const git = startGit({ runtime, ipc, userDataPath, locale, platform, windows, projects });
  if (account) startCloudPublishing({ runtime, ipc, userDataPath, windows, projects, git, account });
  const files = startFiles({ runtime, ipc, applicationUrl, platform, locale, windows, projects, git });
  // Needs both `git` and `files`, so it cannot move up next to the start of Git.
  if (offersFeature('gitAutoCommit', runtime.facts)) {
    startAutoCommit({ runtime, ipc, userDataPath, windows, projects, git, files });
  }
  const hosts = startItemHosts({ runtime, ipc, locale, projects });
  const agents = startInstalledAgents({ runtime, ipc, userDataPath, platform, projects });
  startAgentActivation({ runtime, ipc, userDataPath, platform, windows, agents });
  startTerminals({ runtime, ipc, userDataPath, locale, windows, projects, files, hosts, agents });
  const builtInAgent = startBuiltInAgent({ runtime, userDataPath, platform });
  // The model connections get only this one function, whereas the conversations below receive the
  // whole built-in agent and the models as well.
  const { verifyModel } = builtInAgent;
  const models = startModelConnections({
    runtime,
    ipc,
    userDataPath,
    windows,
    platform,
    account,
    verifyModel,
  });
  startAgentConversations({
    runtime,
    ipc,
    userDataPath,
    locale,
    windows,
    projects,
    hosts,
    agents,
    models,
    builtInAgent,
  });
  const themes = startAppearance({
    runtime,
    ipc,
    applicationUrl,
    userDataPath,
    platform,
    locale,
    windows,
    // `menu` is assigned near the end, because the menu in turn needs `themes`. This callback must
    // not run before `startNativeMenu` has returned, or reading the constant throws.
    onThemesOffered: (offered) => menu.setThemeState(offered),
  });
  startDatabases({ runtime, ipc, windows, projects });
  startApps({ runtime, ipc, userDataPath, locale, platform, windows, projects });
  startDiagrams({ runtime, ipc });
  startWebEmbeds({
    runtime,
    ipc,
    surfaces: windows.nativeSurfaces,
    externalNavigation: platform.externalNavigation,
  });
  if (offersFeature('externalViewerPacks', runtime.facts)) {
    // Imported only when the feature is offered, so other builds do not load the module at start.
    const { startPlugIns } = await import('./plug-ins/plug-ins.ts');
    startPlugIns({ runtime, ipc, userDataPath, version: buildInfo.version, locale, windows, projects });
  }
  // Read once and shared: telemetry and feedback each take an address from it, and the updates
  // take all of it.
  const settings = readReleaseSettings(runtime.facts);
  startTelemetry({ runtime, ipc, buildInfo, userDataPath, windows, address: settings.telemetryAddress });
  startFeedback({ ipc, buildInfo, address: settings.feedbackAddress });
  const updates = await startUpdates({
    runtime,
    settings,
    ipc,
    buildInfo,
    appName,
    userDataPath,
    platform,
    locale,
    windows,
  });
  // Comes this late because it takes `themes`, `hosts` and the awaited `updates`.
  const menu = startNativeMenu({ runtime, appName, locale, windows, themes, hosts, updates });

  // Runs after the features have been started, so the first page does not send requests to
  // features that are still to come. The spread passes the setup on, with the started windows,
  // projects and locale added. If it rejects, the start as a whole rejects.
  await startLaunches({ ...setup, windows, projects, locale });
  // Only for a packaged application on Linux. The entry is not awaited, so a failure gives a
  // warning and the start still completes.
  if (runtime.facts.packaged && platform.target.platform === 'linux') {
    const program = runtime.facts.scriptProgram;
    // The id is the last part of the user-data path: a path ending in `/marrovek` gives
    // `marrovek`.
    const entry = { name: appName, id: path.basename(userDataPath), program, icon: iconPath };
    keepMenuEntry(entry).catch((error: unknown) => console.warn('The menu has no entry:', error));
  }
}
