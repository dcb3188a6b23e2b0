/*
 * Shows two settings rows for updates: a switch for automatic downloads, and a line on the current
 * status with a button for the next step. Both draw from one remote state, which is read from the
 * desktop and follows its change events. The status is mapped to a label, tone and busy flag,
 * while the click is the same call for each status; what it leads to is decided on the desktop's
 * side.
 */
import type { ReactNode } from 'react';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { UpdateState } from '#shared/updates/update-state.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import { Button, type ButtonTone } from '#ui/kit/controls/button.tsx';
import { PulseGridLoader } from '#ui/kit/controls/loading-indicator.tsx';
import { SettingsRow, SettingsSwitchRow } from '../settings/settings-parts.tsx';
import { useRemoteState } from '../settings/use-remote-state.ts';
import { describeUpdate } from './update-texts.ts';

/** Whether updates come by themselves, and how things stand with them. */
export function UpdateSettings({ desktop }: { readonly desktop: DesktopWith<'updates'> }): ReactNode {
  const { t } = useLocalization();
  const { state, phase, run } = useRemoteState(desktop.getUpdateState, desktop.onUpdateStateChanged);
  // Until the state is known, neither row is drawn, so the switch never shows a guessed position.
  // The hooks stand above this return because React needs them in every render.
  if (!state) return null;
  const action = updateActionForState(state, t);
  return (
    <>
      <SettingsSwitchRow
        label={t('updates.settings.autoDownload.title')}
        detail={t('updates.settings.autoDownload.detail')}
        error={phase === 'failed' && t('updates.settings.autoDownload.error')}
        checked={state.automaticallyDownloadUpdates}
        disabled={state.status === 'disabled'}
        busy={phase === 'busy'}
        onChange={(enabled) =>
          run(() => desktop.setAutomaticallyDownloadUpdates({ enabled }), {
            automaticallyDownloadUpdates: enabled,
          })
        }
      />
      <SettingsRow label={t('updates.settings.title')} detail={describeUpdate(state, t)}>
        <Button
          tone={action.tone ?? 'neutral'}
          leadingIcon={action.isBusy ? <PulseGridLoader size="xs" ariaHidden /> : null}
          disabled={action.isBusy || state.status === 'disabled'}
          onClick={() => void desktop.updateNow()}
        >
          {action.label}
        </Button>
      </SettingsRow>
    </>
  );
}

/**
 * Without a tone the button is neutral. A busy action shows the loader and disables the button, so
 * the step cannot be asked for twice.
 */
interface UpdateAction {
  readonly label: string;
  readonly tone?: ButtonTone;
  readonly isBusy?: boolean;
}

/** The next step. Whoever is up to date may ask again at once. */
function updateActionForState({ status, channel, progress }: UpdateState, t: MessageFormatter): UpdateAction {
  switch (status) {
    case 'disabled':
      return {
        label: t(channel === 'dev' ? 'updates.action.developmentBuild' : 'updates.action.unavailable'),
      };
    case 'idle':
    case 'not-available':
      return { label: t('updates.action.check') };
    case 'checking':
      return { label: t('updates.action.checking'), isBusy: true };
    case 'available':
      return { label: t('updates.action.download'), tone: 'primary' };
    case 'downloading':
      // The message takes a share from 0 to 1: 42 percent becomes 0.42. Before any progress is
      // reported, it is 0.
      return { label: t('updates.progress', { share: (progress?.percent ?? 0) / 100 }), isBusy: true };
    case 'downloaded':
    // A blocked update is loaded already, so it offers the same restart as a downloaded one.
    case 'blocked':
      return { label: t('updates.action.restart'), tone: 'primary' };
    case 'installing':
      return { label: t('updates.action.restarting'), isBusy: true };
    case 'error':
      return { label: t('updates.action.tryAgain') };
    default:
      // A status added to the type without a case here fails the type check.
      return status satisfies never;
  }
}
