/*
 * Draws the titlebar button for the changes panel, pressed while `sidebarOpen` holds. The counts
 * in its icon are hidden from assistive technology, so the label repeats them in words, while the
 * tooltip keeps to the plain name.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from '#ui/kit/controls/button.tsx';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import type { ToggledTool } from '../../window/right-sidebar/right-sidebar.tsx';
import {
  describeTitlebarGitStatus,
  TitlebarGitStatus,
  type GitChangesStatus,
} from './titlebar-git-status.tsx';

interface TitlebarChangesButtonProps extends ToggledTool {
  readonly status: GitChangesStatus;
}

export function TitlebarChangesButton({
  status,
  sidebarOpen,
  onToggle,
}: TitlebarChangesButtonProps): ReactNode {
  const { t } = useLocalization();
  const label = t('shell.titlebar.changes');
  // `showIdleEntry` is needed here: without it the icon would be null when there are no changes,
  // leaving an empty button.
  return (
    <IconButton
      className={joinClassNames('desktop-titlebar-changes', sidebarOpen && 'active')}
      label={describeTitlebarGitStatus(t, label, status)}
      title={label}
      aria-pressed={sidebarOpen}
      icon={<TitlebarGitStatus status={status} showIdleEntry />}
      onClick={onToggle}
    />
  );
}
