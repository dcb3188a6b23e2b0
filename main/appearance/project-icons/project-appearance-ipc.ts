import type { Wire } from '#runtime/port.ts';
import { PROJECT_APPEARANCE_CHANGED_CHANNEL } from '#shared/appearance/appearance-channels.ts';
import { fieldsOf } from '#shared/fields.ts';
import type { ProjectAppearance } from '#shared/appearance/project-appearance.ts';
import type { ProjectAppearanceService } from './project-appearance-service.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';

/** Every window hears of each change, also the one that has asked for it. */
export function registerProjectAppearanceIpcHandlers(
  ipc: TrustedIpcMain,
  service: ProjectAppearanceService,
  sendToWindows: (channel: string, payload: Wire) => void,
): void {
  ipc.handle('project-appearance:list', async (_, request) => {
    const appearances = await service.list(fieldsOf(request)['projectIdentities']);
    return appearances as unknown as Wire;
  });
  ipc.handle('project-appearance:choose-icon', async ({ page }, request) => {
    const choice = await service.chooseIcon(fieldsOf(request)['projectIdentity'], page);
    if (choice.status === 'updated') publish(choice.appearance);
    return choice as unknown as Wire;
  });
  ipc.handle('project-appearance:reset-icon', async (_, request) =>
    publish(await service.resetIcon(fieldsOf(request)['projectIdentity'])),
  );
  ipc.handle('project-appearance:set-emoji', async (_, request) => {
    const { projectIdentity, emoji } = fieldsOf(request);
    return publish(await service.setEmoji(projectIdentity, emoji));
  });

  function publish(appearance: ProjectAppearance): Wire {
    const payload = appearance as unknown as Wire;
    sendToWindows(PROJECT_APPEARANCE_CHANGED_CHANNEL, payload);
    return payload;
  }
}
