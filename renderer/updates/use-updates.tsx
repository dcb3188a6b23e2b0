/*
 * Connects the update service of the desktop to the window: a button in the title bar when the
 * user has something to do, and a row in the general settings whenever the service exists. The
 * state starts as the preview or null, is read once, and then follows the change events.
 */
import { useEffect, useState } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { UpdateState } from '#shared/updates/update-state.ts';
import { hasService } from '#shared/has-service.ts';
import { lazyComponent } from '#ui/kit/lazy-component.tsx';
import type { WindowContext, WindowFeature } from '../window/window-feature.ts';
import { TitlebarUpdateButton } from './titlebar-update-button.tsx';
import { createUpdatePreviewState } from './update-preview.ts';

const UpdateSettings = lazyComponent(async () => (await import('./update-settings.tsx')).UpdateSettings);

/**
 * Worked out once, when the module loads, and null outside development.
 */
const PREVIEW = import.meta.env.DEV
  ? createUpdatePreviewState({
      requestedStatus: import.meta.env['VITE_UPDATE_PREVIEW'],
      version: import.meta.env['VITE_UPDATE_PREVIEW_VERSION'],
    })
  : null;

export function useUpdates({ desktop }: WindowContext): WindowFeature | null {
  const { t } = useLocalization();
  const state = useUpdateState(desktop);
  if (!hasService(desktop, 'updates')) return null;
  // Spreading false adds no key: without a known state that needs the user, the title bar actions
  // are absent, not an empty list.
  return {
    ...(state !== null &&
      hasUpdateForUser(state) && {
        titlebarActions: [
          {
            id: 'app-update',
            label: t('updates.settings.title'),
            group: 'app-status',
            button: <TitlebarUpdateButton state={state} onUpdateNow={desktop.updateNow} />,
          },
        ],
      }),
    settingsRows: { general: <UpdateSettings desktop={desktop} /> },
  };
}

/** Null until it is known. */
function useUpdateState(desktop: DesktopBridge): UpdateState | null {
  const [state, setState] = useState<UpdateState | null>(PREVIEW);
  useEffect(() => {
    // A preview is never overwritten, as the desktop is then neither asked nor listened to.
    if (PREVIEW || !hasService(desktop, 'updates')) return undefined;
    desktop.getUpdateState().then(setState, (error: unknown) => {
      console.warn('Whether there is an update could not be read:', error);
    });
    // React calls the returned function when the desktop changes or the component goes, which ends
    // the subscription.
    return desktop.onUpdateStateChanged(setState);
  }, [desktop]);
  return state;
}

/** What needs no hand stays out of sight: a version that is looked for or loaded by itself. */
function hasUpdateForUser({ status, automaticallyDownloadUpdates }: UpdateState): boolean {
  if (status === 'available') return !automaticallyDownloadUpdates;
  // An error is not among these: it shows only in the settings.
  return ['downloaded', 'blocked', 'installing'].includes(status);
}
