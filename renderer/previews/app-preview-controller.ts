/*
 * Ties the root path of one folder to everything that can be done with its apps. Detecting and
 * configuring work on the folder's files through one shared `files` object, while running, logs
 * and opening go to the desktop bridge with the root path added.
 */
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { hasService } from '#shared/has-service.ts';
import type { AppPreviewController } from '#ui/core/app-preview.ts';
import { configureAppPreview } from './configure-app-preview.ts';
import { detectAppPreviewSetup } from './detect-app-preview-setup.ts';
import { createFolderFiles } from './folder-files.ts';

/** The apps of one folder. Null when the main process has no service that runs apps. */
export function createAppPreviewController(
  rootPath: string,
  desktop: DesktopBridge,
): AppPreviewController | null {
  // Ask before anything else is built: the calls below exist on the bridge only with this service.
  if (!hasService(desktop, 'app-previews')) return null;
  const files = createFolderFiles(rootPath, desktop);
  return Object.freeze({
    detect: (path) => detectAppPreviewSetup(files, path),
    configure: (request) => configureAppPreview(files, request),
    start: (path) => desktop.startAppPreview({ rootPath, path }),
    restart: (path) => desktop.restartAppPreview({ rootPath, path }),
    stop: (path) => desktop.stopAppPreview({ rootPath, path }),
    getLogs: (path) => desktop.getAppPreviewLogs({ rootPath, path }),
    openExternal: async (path) => {
      await desktop.openAppPreviewExternal({ rootPath, path });
    },
    subscribeRuntime: (listener) =>
      desktop.onAppPreviewRuntimeState((state) => {
        // The bridge reports on the apps of other folders too, so their states are dropped here.
        if (state.rootPath === rootPath) listener(state);
      }),
  } satisfies AppPreviewController);
}
