/*
 * Connects pages with the locale service in both directions. Requests go through the bridge table
 * to the service, and each change of its state goes out to every window.
 */
import type { DesktopRuntime } from '#runtime/port.ts';
import { localizationBridge } from '#shared/localization-bridge.ts';
import { answerRequests, tellWindows } from '../page-bridge.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import type { DesktopLocaleService } from './desktop-locale-service.ts';

export function registerLocalizationIpcHandlers(
  ipc: TrustedIpcMain,
  runtime: Pick<DesktopRuntime, 'windows'>,
  locale: Pick<DesktopLocaleService, 'initialize' | 'setLanguagePreference' | 'onDidChange'>,
): void {
  answerRequests(ipc, localizationBridge, {
    // Asking for the bootstrap runs the service's initialize, so a failure there becomes the
    // page's failed request.
    getLocalizationBootstrap: () => locale.initialize(),
    setLanguagePreference: (_, preference) => locale.setLanguagePreference(preference),
  });
  locale.onDidChange((state) => tellWindows(runtime, localizationBridge.onLocaleChanged, state));
}
