import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { AppPreviewController } from '#ui/core/app-preview.ts';
import { configureAppPreview } from './configure-app-preview.ts';
import { detectAppPreviewSetup } from './detect-app-preview-setup.ts';
import { createFolderFiles } from './folder-files.ts';

/** The apps of one folder. Null when the main process has no service that runs apps. */
export function createAppPreviewController(
  rootPath: string,
  desktop: DesktopBridge,
): AppPreviewController | null {
  const { startAppPreview, restartAppPreview, stopAppPreview, getAppPreviewLogs } = desktop;
  const { openAppPreviewExternal, onAppPreviewRuntimeState } = desktop;
  if (!startAppPreview) return null;
  const files = createFolderFiles(rootPath, desktop);
  return Object.freeze({
    detect: (path) => detectAppPreviewSetup(files, path),
    configure: (request) => configureAppPreview(files, request),
    start: (path) => startAppPreview({ rootPath, path }),
    restart: (path) => restartAppPreview!({ rootPath, path }),
    stop: (path) => stopAppPreview!({ rootPath, path }),
    getLogs: (path) => getAppPreviewLogs!({ rootPath, path }),
    openExternal: async (path) => {
      await openAppPreviewExternal!({ rootPath, path });
    },
    subscribeRuntime: (listener) =>
      onAppPreviewRuntimeState!((state) => {
        if (state.rootPath === rootPath) listener(state);
      }),
  } satisfies AppPreviewController);
}
