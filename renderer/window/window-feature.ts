import type { LucideIcon, LucideProps } from 'lucide-react';
import type { ComponentType, ReactNode } from 'react';
import type { PageMessageId } from '#localization/message-ids.ts';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { MarrovekGitLocator } from '#shared/projects/workspace-record.ts';
import type { DataNodeStatus } from '#ui/core/data-node.ts';
import type { WorkbenchWorkspace } from '#ui/core/workbench-workspace.ts';
import type { RightSidebarState } from './right-sidebar/right-sidebar.tsx';

/**
 * What a feature adds to the window around the documents. Each has a hook that returns it, or null where the main
 * process lacks the service; `workbench/window-features.tsx` lists them. Code that the first sight of a window does not
 * need, such as a page of the settings, comes by `lazyComponent`.
 */
export interface WindowFeature {
  /** Beside the name of the project. */
  readonly projectMenu?: ReactNode;
  readonly titlebarActions?: readonly TitlebarAction[];
  readonly sidebarTools?: readonly SidebarTool[];
  readonly navigation?: readonly NavigationItem[];
  readonly settingsSections?: readonly SettingsSection[];
  readonly settingsRows?: SettingsRows;
  /** Marks in the explorer, by its paths. */
  readonly entryStatuses?: ReadonlyMap<string, DataNodeStatus>;
  /** Of the first project, by now: its record tells where it was when it was opened. */
  readonly marrovekGitRemote?: MarrovekGitLocator | null;
  readonly dialogs?: ReactNode;
}

/** What a feature can use of its window. */
export interface WindowContext {
  readonly desktop: DesktopBridge;
  readonly workspace: WorkbenchWorkspace;
  readonly sidebar: RightSidebarState;
  readonly onOpenDocument: (folderPath: string, documentPath: string) => void;
  /** Shows a page of the settings. */
  readonly onOpenSettings: (sectionId: string) => void;
}

/** A button in the title bar. The user can hide it or give it another place, unless it tells of the application. */
export interface TitlebarAction {
  readonly id: string;
  readonly label: string;
  readonly group: 'app-status' | 'header' | 'right-sidebar';
  readonly button: ReactNode;
}

/** Shows beside the documents, one at a time. `sidebar.toggleOf` makes the button for it. */
export interface SidebarTool {
  readonly id: string;
  readonly panel: ReactNode;
  /** Also while it does not show. */
  readonly staysInPage?: boolean;
}

/** A button below the files, or in the toolbar of an interface style that has one. */
export interface NavigationItem {
  readonly id: string;
  readonly icon: ComponentType<LucideProps>;
  readonly label: string;
  readonly title?: string;
  /** Of what waits there. */
  readonly count?: number;
  readonly isBusy?: boolean;
  /** Only where it opens a dialog. */
  readonly isDialogOpen?: boolean;
  /** Stands among the views, although it opens a dialog. */
  readonly isFirst?: boolean;
  /** Stands behind the settings. */
  readonly isLast?: boolean;
  readonly onOpen: () => void;
}

/** A page of the settings. */
export interface SettingsSection {
  readonly group: 'application' | 'agents' | 'project';
  readonly id: string;
  readonly labelId: PageMessageId;
  /** Shown in place of the label. */
  readonly name?: string;
  readonly icon: LucideIcon;
  /** Listed, but it cannot be opened. */
  readonly disabled?: boolean;
  readonly view: ReactNode;
}

/** Each has its place among the others that can be tried. */
export type ExperimentalRows = Readonly<
  Partial<Record<'viewerPlugins' | 'gitAutoCommit' | 'cloudWorkspace', ReactNode>>
>;

/** On pages of the settings that belong to no feature. */
export interface SettingsRows {
  readonly general?: ReactNode;
  readonly experimental?: ExperimentalRows;
  /** On the page of each project. */
  readonly project?: (rootPath: string) => ReactNode;
}
