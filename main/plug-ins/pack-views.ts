import type { DesktopRuntime, Page } from '#runtime/port.ts';
import type { ViewerPackContribution } from '#shared/documents/viewers/viewer-pack-records.ts';
import type { Windows } from '../windows/windows.ts';

interface PackViewsSetup {
  readonly runtime: DesktopRuntime;
  readonly windows: Windows;
  readonly readPackageFile: (
    pluginId: string,
    contentHash: string,
    relativePath: string,
  ) => Promise<Uint8Array>;
}

interface PackActivation {
  /** As the page has sent them. */
  readonly sessionId: unknown;
  readonly bounds: unknown;
  readonly contribution: ViewerPackContribution;
  readonly rootPath: string;
  readonly relativePath: string;
}

interface SessionRequest {
  readonly sessionId?: unknown;
}

/** The views in which packs show documents. */
interface PackViews {
  activate(owner: Page, activation: PackActivation): Promise<void>;
  setBounds(owner: Page, request: SessionRequest & { readonly bounds?: unknown }): void;
  reload(owner: Page, request: SessionRequest): void;
  destroy(owner: Page, request: SessionRequest): void;
  /** In all windows. */
  destroyForPlugin(pluginId: string): void;
}

export function startPackViews(_setup: PackViewsSetup): PackViews {
  return {
    activate: () => Promise.reject(new Error('Packs can’t show documents yet.')),
    setBounds() {},
    reload() {},
    destroy() {},
    destroyForPlugin() {},
  };
}
