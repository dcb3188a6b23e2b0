/*
 * Answers the page's requests about project icons by calling the service, and announces each
 * successful change to the windows. Listing changes nothing and is answered without an
 * announcement.
 */
import type { DesktopRuntime } from '#runtime/port.ts';
import { projectAppearanceBridge } from '#shared/appearance/project-appearance-bridge.ts';
import type { ProjectAppearance } from '#shared/appearance/project-appearance.ts';
import { answerRequests, tellWindows } from '../../page-bridge.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { ProjectAppearanceService } from './project-appearance-service.ts';

/** Every window hears of each change, also the one that has asked for it. */
export function registerProjectAppearanceIpcHandlers(
  ipc: TrustedIpcMain,
  runtime: Pick<DesktopRuntime, 'windows'>,
  service: ProjectAppearanceService,
): void {
  const { projectAppearance } = projectAppearanceBridge;

  // Returns what it was given, so that the requester's answer and the announcement carry the same
  // appearance.
  function publish(appearance: ProjectAppearance): ProjectAppearance {
    tellWindows(runtime, projectAppearance.onChanged, appearance);
    return appearance;
  }

  answerRequests(ipc, projectAppearance, {
    list: (_, { projectIdentities }) => service.list(projectIdentities),
    async chooseIcon({ page }, { projectIdentity }) {
      const choice = await service.chooseIcon(projectIdentity, page);
      // A cancelled choice has no appearance to announce.
      if (choice.status === 'updated') publish(choice.appearance);
      return choice;
    },
    // The service is awaited before publishing, so a change that fails rejects the request and no
    // window hears of it.
    resetIcon: async (_, { projectIdentity }) => publish(await service.resetIcon(projectIdentity)),
    setEmoji: async (_, { projectIdentity, emoji }) =>
      publish(await service.setEmoji(projectIdentity, emoji)),
  });
}
