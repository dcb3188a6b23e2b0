import type {
  CompositionResult,
  InitialWorkspaceResult,
  LastWorkspaceResult,
  OpenWorkspaceResult,
  RecentWorkspacesResult,
} from './workspace-navigation-results.ts';
import type { Unsubscribe } from '../unsubscribe.ts';

interface Done {
  readonly ok: true;
}

/** Which folders the window shows. A result of null means that the user cancelled the dialog. */
export interface WorkspaceNavigationBridge {
  getInitialWorkspace(): Promise<InitialWorkspaceResult>;
  getLastWorkspace(): Promise<LastWorkspaceResult>;
  getRecentWorkspaces(): Promise<RecentWorkspacesResult>;
  hydrateRecentWorkspaces(): Promise<RecentWorkspacesResult>;
  removeRecentWorkspace(
    folderPath: string,
  ): Promise<Done & { readonly removed: true; readonly path: string }>;
  renameRecentWorkspace(request: {
    folderPath: string;
    name: string;
  }): Promise<Done & { readonly renamed: true; readonly path: string; readonly name: string }>;
  forgetLastWorkspace(): Promise<Done>;
  showHomepage(): Promise<Done>;
  /** Another window was asked for a folder that this one owns. */
  onWorkspaceOpenRequested(listener: (request: { readonly rootPath: string }) => void): Unsubscribe;

  openWorkspaceInCurrentWindow(folderPath: string): Promise<OpenWorkspaceResult>;
  openWorkspaceInNewWindow(folderPath: string): Promise<OpenWorkspaceResult>;
  openDroppedWorkspaceInCurrentWindow(folder: File): Promise<OpenWorkspaceResult>;
  selectFolder(): Promise<OpenWorkspaceResult | null>;
  selectFolderInNewWindow(): Promise<OpenWorkspaceResult | null>;
  selectFolderToAttach(): Promise<CompositionResult | null>;
  attachFolder(folderPath: string): Promise<CompositionResult>;
  detachFolder(folderPath: string): Promise<CompositionResult>;
}
