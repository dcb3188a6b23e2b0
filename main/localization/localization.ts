/*
 * Builds the locale service from the application's folder and the user's data folder, then puts it
 * between the pages and the main process. The service is initialized first, and the bridge is
 * wired afterwards, so no page gets an answer from a service that is still loading.
 */
import path from 'node:path';
import type { DesktopRuntime } from '#runtime/port.ts';
import { localizationBridge } from '#shared/localization-bridge.ts';
import { answerRequests, tellWindows } from '../page-bridge.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import { createDesktopLocaleService, type DesktopLocaleService } from './desktop-locale-service.ts';

interface LocalizationSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly userDataPath: string;
}

/** Completes when texts can be shown. */
export async function startLocalization(setup: LocalizationSetup): Promise<DesktopLocaleService> {
  const { runtime, ipc, userDataPath } = setup;
  const locale = createDesktopLocaleService({
    runtime,
    localesRoot: path.join(runtime.facts.folders.application, 'locales'),
    preferenceFilePath: path.join(userDataPath, 'desktop-locale-preference.json'),
  });
  // A failure here ends the start before the listener or an answer is registered.
  await locale.initialize();
  locale.onDidChange((state) => tellWindows(runtime, localizationBridge.onLocaleChanged, state));
  answerRequests(ipc, localizationBridge, {
    getLocalizationBootstrap: locale.getSnapshot,
    setLanguagePreference: (_, preference) => locale.setLanguagePreference(preference),
  });
  return locale;
}
