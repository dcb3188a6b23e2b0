import { request, subscription } from '../bridge-member.ts';
import type { Unsubscribe } from '../unsubscribe.ts';

/** Both are paths in the watched folder. */
export interface EntryMove {
  readonly from: string;
  readonly to: string;
}

/** One batch of changes below a watched folder; without `paths`, anything in it may have changed. */
export interface WorkspaceChange {
  readonly rootPath: string;
  readonly eventType: 'rename' | 'change' | 'error';
  readonly path: string | null;
  readonly paths?: readonly string[];
  /** Entries that are certainly the same as before, at another place. */
  readonly moves?: readonly EntryMove[];
  readonly error?: string;
  readonly recovered?: true;
  /** At the focus of a window, drives of others are looked at again, whether or not anything has changed there. */
  readonly reason?: 'watcher-recovered' | 'watcher-error' | 'focus';
}

interface WorkspaceWatch {
  readonly stop: Unsubscribe;
  /** Fails when the folder cannot be watched; the listener hears of it too. */
  readonly ready: Promise<{ readonly subscriptionId: string; readonly rootPath: string }>;
}

export interface WorkspaceWatchBridge {
  watchWorkspace(rootPath: string, listener: (change: WorkspaceChange) => void): WorkspaceWatch;
}

/** The requests behind `watchWorkspace`. */
export const workspaceWatchBridge = {
  start: request<{ rootPath: string }, { readonly subscriptionId: string; readonly rootPath: string }>(
    'workspace:watch-start',
  ),
  stop: request<{ subscriptionId: string }, { readonly ok: true }>('workspace:watch-stop'),
  onChanged: subscription<WorkspaceChange>('workspace:changed'),
};
