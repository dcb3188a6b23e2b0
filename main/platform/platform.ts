/*
 * Builds the services that tie the application to its system, all from one runtime. Pages can ask
 * for the build, the platform's capabilities and the opening of an external address. Their
 * requests and the caller of `startPlatform` share one navigation service.
 */
import type { DesktopRuntime } from '#runtime/port.ts';
import type { DesktopBuildInfo } from '#shared/desktop/desktop-build-identity.ts';
import { platformBridge } from '#shared/desktop/platform-bridge.ts';
import { answerRequests } from '../page-bridge.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import { createExternalNavigationService, type ExternalNavigationService } from './external-navigation.ts';
import { createDesktopPlatformHost, type DesktopPlatformHost } from './platform-host.ts';

interface PlatformSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly buildInfo: DesktopBuildInfo;
}

export interface Platform extends DesktopPlatformHost {
  readonly externalNavigation: ExternalNavigationService;
}

/** What the application needs of the system that it runs on. */
export function startPlatform({ runtime, ipc, buildInfo }: PlatformSetup): Platform {
  const host = createDesktopPlatformHost(runtime);
  const externalNavigation = createExternalNavigationService(runtime.system);
  answerRequests(ipc, platformBridge, {
    getBuildInfo: () => buildInfo,
    getPlatformCapabilities: host.getCapabilities,
    async openExternalUrl(_, address) {
      // The answer waits for this: where opening fails, the page gets the failure and no `ok`.
      await externalNavigation.open(address);
      return { ok: true };
    },
  });
  return Object.freeze({ ...host, externalNavigation });
}
