/*
 * Provides the home screen's buttons for creating, opening and importing a project. They hold no
 * state: the screen decides when they are disabled and what a click does. Each spreads the shared
 * props first and then sets its own attributes.
 */
import { FolderOpen, Import, Plus } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { WindowInlineLoading } from '../../window/window-loaders.tsx';

interface HomeActionProps {
  readonly disabled: boolean;
  readonly onClick: () => void;
}

/**
 * The prominent form is for the empty home screen, where creating a project is the main action.
 */
export function CreateProjectAction({
  prominent = false,
  ...action
}: HomeActionProps & { readonly prominent?: boolean }): ReactNode {
  const { t } = useLocalization();
  return (
    <Button
      {...action}
      data-onboarding-action="create"
      tone={prominent ? 'primary' : 'neutral'}
      leadingIcon={<Plus size={14} strokeWidth={1.75} aria-hidden />}
    >
      {t('onboarding.action.createLocalProject')}
    </Button>
  );
}

export function OpenFolderAction({
  opening,
  dragging,
  ...action
}: HomeActionProps & {
  /** The file dialog is open. */
  readonly opening: boolean;
  /** A folder is dragged over the screen. */
  readonly dragging: boolean;
}): ReactNode {
  const { t } = useLocalization();
  // The spinner has no label of its own; the button keeps its text and carries aria-busy while the
  // dialog is open.
  const icon = opening ? (
    <WindowInlineLoading label={null} />
  ) : (
    <FolderOpen size={14} strokeWidth={1.75} aria-hidden />
  );
  return (
    <Button
      {...action}
      data-onboarding-action="open"
      className={dragging ? 'is-dragging' : undefined}
      aria-busy={opening || undefined}
      leadingIcon={icon}
    >
      {t('onboarding.action.openFolder')}
    </Button>
  );
}

/**
 * The click leads to a dialog, which aria-haspopup announces; the marker attribute's value is
 * 'clone', although the label speaks of apps.
 */
export function ImportFromAppsAction(action: HomeActionProps): ReactNode {
  const { t } = useLocalization();
  return (
    <Button
      {...action}
      data-onboarding-action="clone"
      aria-haspopup="dialog"
      leadingIcon={<Import size={14} strokeWidth={1.75} aria-hidden />}
    >
      {t('onboarding.action.importFromApps')}
    </Button>
  );
}
