/*
 * Lets pages open an external address over one channel, and answers `ok` only once the opening has
 * succeeded.
 */
import type { ExternalNavigationService } from './external-navigation.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';

export function registerSystemIpcHandlers(
  ipc: TrustedIpcMain,
  externalNavigation: Pick<ExternalNavigationService, 'open'>,
): void {
  ipc.handle('system:open-external-url', async (_event, address) => {
    await externalNavigation.open(address);
    return { ok: true };
  });
}
