import type { DesktopLocaleService } from './desktop-locale-service.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';

export function registerLocalizationIpcHandlers(
  ipc: TrustedIpcMain,
  locale: Pick<DesktopLocaleService, 'initialize' | 'setLanguagePreference'>,
): void {
  ipc.handle('localization:get-bootstrap', async () => ({ ...(await locale.initialize()) }));
  ipc.handle('localization:set-language-preference', async (_event, preference) => ({
    ...(await locale.setLanguagePreference(preference)),
  }));
}
