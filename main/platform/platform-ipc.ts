/*
 * Answers what pages ask about the platform: the build, the capabilities and the opening of an
 * address outside the application.
 */
import type { DesktopBuildInfo } from '#shared/desktop/desktop-build-identity.ts';
import { platformBridge } from '#shared/desktop/platform-bridge.ts';
import { answerRequests } from '../page-bridge.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import type { ExternalNavigationService } from './external-navigation.ts';
import type { DesktopPlatformHost } from './platform-host.ts';

export function registerPlatformIpcHandlers(
  ipc: TrustedIpcMain,
  buildInfo: DesktopBuildInfo,
  { getCapabilities }: Pick<DesktopPlatformHost, 'getCapabilities'>,
  externalNavigation: Pick<ExternalNavigationService, 'open'>,
): void {
  answerRequests(ipc, platformBridge, {
    getBuildInfo: () => buildInfo,
    getPlatformCapabilities: getCapabilities,
    // Replies only after the system has taken the address. A refused address rejects the request,
    // and the normalised address is not passed back.
    async openExternalUrl(_, address) {
      await externalNavigation.open(address);
      return { ok: true };
    },
  });
}
