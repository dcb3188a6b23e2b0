import type { ReactNode } from 'react';
import type { PageMessageId } from '#localization/message-ids.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import type { Unsubscribe } from '#shared/unsubscribe.ts';
import type { AuxiliaryWorkbenchItem } from './workbench-model.ts';

/*
 * What a kind of tab, such as terminals or conversations with agents, brings to the workbench. The workbench knows kinds
 * only through this contract; kinds know neither each other nor the workbench's view.
 */

/** What the header of a tab, its menu and the launcher say. */
export interface WorkbenchItemSnapshot {
  readonly title: string;
  /** A second line, where there is room. */
  readonly detail?: string | null;
  /** The sign of an agent or a shell. */
  readonly iconKey?: string | null;
  /** "idle", "selecting", "starting", "running", "waiting" for the user, "unread", "exited" or "error". */
  readonly status: string;
  /** Something is at work in it. */
  readonly running: boolean;
  /** What it shows, such as a conversation, so that nobody opens that twice. */
  readonly resourceId?: string | null;
  /** With which recipe its resource can be opened again when the project is; null while that is not possible. */
  readonly lastingRecipeId?: string | null;
}

/** One way to begin: a shell, or an agent. */
export interface WorkbenchCreationRecipe {
  readonly id: string;
  readonly label: string;
  readonly detail?: string;
  /** What it does, for those who hesitate. */
  readonly description?: string;
  readonly iconKey?: string | null;
  readonly version?: string;
  /** Why it cannot be chosen yet. */
  readonly unavailable?: string;
}

/** Where what was closed can be opened again. */
export interface WorkbenchHistory {
  readonly title: PageMessageId;
  renderBrowser(history: {
    readonly project: ProjectSessionContext;
    /** What is open in other tabs. */
    readonly openIds: readonly string[];
    readonly onOpen: (recipeId: string, target: string) => void;
    readonly onBack: () => void;
  }): ReactNode;
}

/** An item as its kind sees it. */
export interface WorkbenchItemContext {
  readonly item: AuxiliaryWorkbenchItem;
  readonly project: ProjectSessionContext;
  /** What it was created with: it survives a reload of the page. */
  readonly recipeId: string | null;
  /** What it goes on with: an entry of the history. */
  readonly target: string | null;
  readonly snapshot: WorkbenchItemSnapshot;
  updateSnapshot(snapshot: WorkbenchItemSnapshot): void;
  /** Opens another tab, as the launcher does, or as the history does with one of its entries. */
  openItem(kind: string, recipeId: string, target?: string): void;
}

export interface WorkbenchItemPresentation {
  /** It is the shown tab of its group, and the workbench is open. */
  readonly isVisible: boolean;
  /** Keys go to it. */
  readonly isFocused: boolean;
  /** Another number each time the user turns to the tab that has the keys: its text field takes the focus again. */
  readonly focusRequest: number;
}

export type WorkbenchCloseDecision =
  | { readonly kind: 'close' }
  | {
      /** "explain" has nothing to confirm: it cannot be closed now. */
      readonly kind: 'confirm' | 'explain';
      readonly tone: 'neutral' | 'danger';
      readonly dialog: { readonly title: string; readonly detail: string; readonly actionLabel: string };
    };

export interface WorkbenchItemContribution {
  readonly kind: string;
  /** Stands over its ways to begin. */
  readonly launcherTitle: PageMessageId;
  /** In a project. */
  readonly maximumItems: number;
  /** What the item needs below its tab, in pixels. */
  readonly minimumSizeOf: (itemId: string) => { readonly width: number; readonly height: number };
  /** Its ways to begin, which can change. */
  readonly recipes: {
    readonly subscribe: (listener: () => void) => Unsubscribe;
    readonly getSnapshot: () => readonly WorkbenchCreationRecipe[];
  };
  /** Looks for ways to begin that have come since. */
  readonly refresh?: { readonly label: PageMessageId; readonly run: () => void };
  readonly history?: WorkbenchHistory;
  /** Stands at the end of the launcher: how to get further ways to begin. */
  renderSetup?(): ReactNode;
  initialSnapshot(recipeId: string | null, project: ProjectSessionContext): WorkbenchItemSnapshot;
  /** Mounted as long as the tab exists, in sight or not. */
  renderItem(context: WorkbenchItemContext, presentation: WorkbenchItemPresentation): ReactNode;
  decideClose(context: WorkbenchItemContext): Promise<WorkbenchCloseDecision> | WorkbenchCloseDecision;
  /** Ends what runs in it. False when it stays; a failure is shown, and the tab stays too. */
  close(context: WorkbenchItemContext): Promise<boolean>;
}
