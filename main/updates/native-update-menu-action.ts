/*
 * Turns the result of an update check that the user asked for into a message box, or into nothing.
 * The menu action waits for the check, picks the box by the state that comes back and asks over
 * the window that owns it.
 */
import type { AppWindow, Dialogs, MessageBox } from '#runtime/port.ts';
import type { UpdateState } from '#shared/updates/update-state.ts';
import type { NativeTranslator } from '../localization/native-catalog-loader.ts';
import type { UpdateService } from './update-service.ts';

interface MenuActionDependencies {
  readonly appName: string;
  readonly dialogs: Pick<Dialogs, 'ask'>;
  readonly getOwnerWindow: () => AppWindow | null;
  readonly service: Pick<UpdateService, 'checkForUpdates'>;
  readonly t: NativeTranslator;
}

/** “Check for Updates” in the application's menu. Whatever was found shows in the title bar; a dialog tells the rest. */
export function createNativeUpdateMenuAction(dependencies: MenuActionDependencies): () => Promise<void> {
  const { appName, dialogs, getOwnerWindow, service, t } = dependencies;
  return async () => {
    const box = createUpdateCheckPresentation({ appName, state: await service.checkForUpdates(), t });
    // The window is looked up only now, since another may be in front, or none at all, once the
    // check is done.
    if (box) await dialogs.ask(box, getOwnerWindow());
  };
}

/** Null for a state that the windows show. */
function createUpdateCheckPresentation(options: {
  readonly appName: string;
  readonly state: UpdateState;
  readonly t: NativeTranslator;
}): MessageBox | null {
  const { appName, state, t } = options;
  // With a single button, index 0 is both the default and the way to cancel.
  const button = { buttons: [t('native.update.manual.ok')], default: 0, cancel: 0 };
  switch (state.status) {
    case 'available':
    case 'downloading':
    case 'downloaded':
    case 'blocked':
    case 'installing':
      return null;
    case 'not-available':
      return {
        ...button,
        kind: 'info',
        title: t('native.update.manual.current.title'),
        message: t('native.update.manual.current.message', { appName }),
        detail: t('native.update.manual.current.detail', { version: state.currentVersion }),
      };
    // An error text of blanks only is trimmed to nothing and gives way to the general text, which
    // is why || stands here and not ??.
    case 'error':
      return {
        ...button,
        kind: 'error',
        title: t('native.update.manual.failed.title'),
        message: t('native.update.manual.failed.message', { appName }),
        detail: state.error?.trim() || t('native.update.manual.failed.detail'),
      };
    // In these states the check has given no result, neither a version nor an error.
    case 'disabled':
    case 'idle':
    case 'checking':
      return {
        ...button,
        kind: 'info',
        title: t('native.update.manual.unavailable.title'),
        message: t('native.update.manual.unavailable.message', { appName }),
        detail: t('native.update.manual.unavailable.detail'),
      };
    // A status added to UpdateState without a case here fails the type check at this line.
    default:
      return state.status satisfies never;
  }
}
