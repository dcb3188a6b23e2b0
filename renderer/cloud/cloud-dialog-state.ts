import { createStateStore } from '#ui/core/state-store.ts';
import type { CloudRouteId } from './dialog/cloud-page-props.ts';

interface CloudDialogState {
  readonly isOpen: boolean;
  /** Null until the dialog is opened for the first time: whoever never does that is not signed in for nothing. */
  readonly route: CloudRouteId | null;
  /** Projects can be published from here. */
  readonly canPublish: boolean;
}

/** The dialog of the cloud, which other features can open, too. */
export const cloudDialog = createStateStore<CloudDialogState>({
  isOpen: false,
  route: null,
  canPublish: false,
});

export function openCloudDialog(route = cloudDialog.getState().route ?? 'contents'): void {
  cloudDialog.set({ isOpen: true, route });
}
