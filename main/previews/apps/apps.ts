import path from 'node:path';
import type { AppWindow, DesktopRuntime, Page, RequestEvent } from '#runtime/port.ts';
import { appPreviewBridge } from '#shared/previews/preview-bridge.ts';
import type { DesktopLocaleService } from '../../localization/desktop-locale-service.ts';
import { answerRequests, tellPage } from '../../page-bridge.ts';
import type { Platform } from '../../platform/platform.ts';
import type { Projects } from '../../projects/projects.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { Windows } from '../../windows/windows.ts';
import { createAppPreviewRuntime, type AppRequest } from './app-preview-runtime.ts';
import { createAppTrust } from './app-trust.ts';

interface AppsSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly userDataPath: string;
  readonly locale: Pick<DesktopLocaleService, 't'>;
  readonly platform: Pick<Platform, 'executableDiscovery' | 'externalNavigation'>;
  readonly windows: Pick<Windows, 'join' | 'quitting'>;
  readonly projects: Pick<Projects, 'authorizeWorkspaceRoot' | 'sessions'>;
}

/** The apps of projects: web servers and pages that run while a window shows them. */
export function startApps({
  runtime,
  ipc,
  userDataPath,
  locale,
  platform,
  windows,
  projects,
}: AppsSetup): void {
  const { scriptProgram, scriptSwitch } = runtime.facts;
  const apps = createAppPreviewRuntime({
    trust: createAppTrust(path.join(userDataPath, 'app-preview-trust.json'), runtime, locale.t),
    scriptRuntime: { program: scriptProgram, variable: scriptSwitch },
    readEnvironment: async () => (await platform.executableDiscovery.recallEnvironment()).environment,
    openAddress: platform.externalNavigation.open,
    onStateChange({ rootPath, ownerPageIds, result }) {
      for (const id of ownerPageIds) {
        const page = runtime.findPage(id);
        if (page) tellPage(page, appPreviewBridge.onAppPreviewRuntimeState, { ...result, rootPath });
      }
    },
  });

  const closeOwner = ({ page }: AppWindow) => void apps.closeSessionsForWindow(page.id);
  windows.join({ documentGone: closeOwner, pageDestroyed: closeOwner });
  projects.sessions.join({ name: 'app', endTasks: apps.closeSessionsForWorkspaceRoot });
  windows.quitting.join({ closeAll: apps.closeAll });

  const answer =
    <Answer>(operation: (page: Page, request: AppRequest) => Answer | Promise<Answer>) =>
    async (
      event: RequestEvent,
      request: { readonly rootPath?: unknown; readonly path?: unknown },
    ): Promise<Answer> => {
      const rootPath = await projects.authorizeWorkspaceRoot(event, request.rootPath);
      if (event.frame.gone) throw new Error('The page that asked for the app is gone.');
      return operation(event.page, { rootPath, path: request.path });
    };
  answerRequests(ipc, appPreviewBridge, {
    startAppPreview: answer(apps.start),
    restartAppPreview: answer(apps.restart),
    stopAppPreview: answer(apps.stop),
    getAppPreviewLogs: answer(apps.getLogs),
    openAppPreviewExternal: answer(apps.openExternal),
  });
}
