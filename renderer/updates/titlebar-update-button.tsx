/*
 * Turns an update state into one button whose icon, tooltip, label and disabled look follow the
 * status. It holds no state: a click calls the callback, and the next state from the owner changes
 * the button.
 */
import { Download, RotateCw } from 'lucide-react';
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { UpdateState } from '#shared/updates/update-state.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { describeUpdate } from './update-texts.ts';

interface TitlebarUpdateButtonProps {
  readonly state: UpdateState;
  readonly onUpdateNow: () => unknown;
}

/** Loads a new version, or starts the application again with it. */
export function TitlebarUpdateButton({ state, onUpdateNow }: TitlebarUpdateButtonProps): ReactNode {
  const { t } = useLocalization();
  const { status, availableVersion } = state;
  const isInstalling = status === 'installing';
  // Every status but “available” counts as loaded, so “blocked” offers a restart too. The owner
  // has to leave out statuses such as “checking” or “downloading”, which would also be labelled as
  // a restart.
  const isLoaded = status !== 'available';
  const Icon = isLoaded ? RotateCw : Download;
  return (
    <Button
      tone="primary"
      leadingIcon={<Icon size={13} strokeWidth={2.3} aria-hidden />}
      title={
        isLoaded
          ? describeUpdate(state, t)
          : t('updates.title.available', { version: bidiIsolate(availableVersion ?? '') })
      }
      disabled={isInstalling}
      aria-busy={isInstalling}
      onMouseDown={(event) => event.preventDefault()} // who then says “not now” writes on
      onClick={() => void onUpdateNow()}
    >
      {t(
        isInstalling
          ? 'updates.action.restarting'
          : isLoaded
            ? 'updates.action.restart'
            : 'updates.action.download',
      )}
    </Button>
  );
}
