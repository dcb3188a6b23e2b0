import { projectAppearanceBridge } from './appearance/project-appearance-bridge.ts';
import { themeBridge, windowBackgroundBridge } from './appearance/theme-bridge.ts';
import type { MembersOf } from './bridge-member.ts';
import { platformBridge } from './desktop/platform-bridge.ts';
import { documentSessionBridge, type DocumentSessionBridge } from './documents/document-session-bridge.ts';
import { aiEditBridge } from './edit-review/ai-edit-bridge.ts';
import { resourceTransferBridge, type ResourceTransferBridge } from './files/resource-transfer-bridge.ts';
import { workspaceFileBridge } from './files/workspace-file-bridge.ts';
import type { WorkspaceWatchBridge } from './files/workspace-watch-bridge.ts';
import { localizationBridge } from './localization-bridge.ts';
import { projectEntryBridge } from './projects/project-entry-bridge.ts';
import { projectSessionBridge } from './projects/project-session-bridge.ts';
import { workspaceNavigationBridge } from './projects/workspace-navigation-bridge.ts';
import type { ServiceName } from './service-families.ts';
import { nativeSurfaceBridge, windowBridge } from './windows/window-bridge.ts';

/** The tables that every build answers. */
export const desktopBridge = {
  ...windowBridge,
  ...nativeSurfaceBridge,
  ...platformBridge,
  ...localizationBridge,
  ...windowBackgroundBridge,
  ...themeBridge,
  ...projectAppearanceBridge,
  ...workspaceNavigationBridge,
  ...projectEntryBridge,
  ...projectSessionBridge,
  ...documentSessionBridge,
  ...workspaceFileBridge,
  ...aiEditBridge,
  ...resourceTransferBridge,
};

/**
 * `marrovekDesktop`, the page's whole access to the main process. What is not in a table takes more than one message,
 * or none. A service that not every build has is asked for with `hasService`, and brings members of its own.
 */
export type DesktopBridge = MembersOf<typeof desktopBridge> &
  DocumentSessionBridge &
  WorkspaceWatchBridge &
  ResourceTransferBridge & {
    readonly services: readonly ServiceName[];
    /** Of the cloud, if this build has one. */
    readonly cloudOrigins: readonly string[];
  };
