import type { AgentAttachmentBridge } from './agents/agent-attachment-bridge.ts';
import type { DocumentSessionBridge } from './documents/document-session-bridge.ts';
import type { LocalizationBridge } from './localization-bridge.ts';
import type { ProjectAppearanceBridge } from './appearance/project-appearance-bridge.ts';
import type { ProjectEntryBridge } from './projects/project-entry-bridge.ts';
import type { ResourceTransferBridge } from './files/resource-transfer-bridge.ts';
import type { ServiceBridge } from './service-families.ts';
import type { SessionBridge } from './projects/session-bridge.ts';
import type { ThemeBridge } from './appearance/theme-bridge.ts';
import type { WindowBridge } from './windows/window-bridge.ts';
import type { WorkspaceFileBridge } from './files/workspace-file-bridge.ts';
import type { WorkspaceNavigationBridge } from './projects/workspace-navigation-bridge.ts';

/**
 * `marrovekDesktop`, the page's whole access to the main process: one member per request, message and event.
 *
 * An answer of type `unknown` has no record in `shared/` yet: the service that gives it names its type here. `Partial`
 * members are there when their service is; what hangs on one that is missing hides itself.
 */
export type DesktopBridge = WindowBridge &
  WorkspaceNavigationBridge &
  ProjectEntryBridge &
  SessionBridge &
  DocumentSessionBridge &
  WorkspaceFileBridge &
  ResourceTransferBridge &
  LocalizationBridge &
  ThemeBridge &
  ProjectAppearanceBridge &
  Partial<ServiceBridge & AgentAttachmentBridge>;
