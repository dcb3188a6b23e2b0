/*
 * Draws one navigation entry as a button, from a `NavigationItem` that says what it is and a look
 * that says where it stands. The item's state becomes classes and ARIA attributes, so styles and
 * screen readers are told the same.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import type { NavigationItem } from '../window-feature.ts';

export interface NavigationButtonLook {
  readonly buttonClassName: string;
  /** The button stands in the toolbar, not below the files. */
  readonly shellToolbar?: boolean;
  readonly showLabel?: boolean;
}

interface NavigationButtonProps extends NavigationButtonLook {
  readonly item: NavigationItem;
  /** The window shows what it leads to. */
  readonly isCurrent?: boolean;
  /** It and what follows lie at the end of the bar. */
  readonly beginsEnd?: boolean;
}

/**
 * `isDialogOpen` has three states: undefined marks an entry that opens no dialog and leaves out
 * the popup attributes, while true and false are announced as expanded or not. A count of 120
 * shows as "99+" in the badge, but the accessible name gets the full 120; the toolbar has no
 * badge, so there the count is only in that name.
 */
export function NavigationButton({
  item: { id, icon: Icon, label, title = label, count = 0, isBusy = false, isDialogOpen, onOpen },
  isCurrent = false,
  beginsEnd = false,
  buttonClassName,
  shellToolbar = false,
  showLabel = false,
}: NavigationButtonProps): ReactNode {
  const { t } = useLocalization();
  // Gives false outside the toolbar, which `joinClassNames` is handed in place of a class.
  const inToolbar = (className: string) => shellToolbar && className;
  return (
    <button
      type="button"
      className={joinClassNames(
        buttonClassName,
        beginsEnd && 'begins-end',
        (isCurrent || isDialogOpen === true) && 'active',
      )}
      title={title}
      aria-label={count > 0 ? t('shell.navigation.withChanges', { view: label, count }) : label}
      aria-current={isCurrent ? 'page' : undefined}
      aria-busy={isBusy || undefined}
      aria-haspopup={isDialogOpen === undefined ? undefined : 'dialog'}
      aria-expanded={isDialogOpen}
      data-navigation-item={id}
      onClick={onOpen}
    >
      <i
        className={joinClassNames(
          'desktop-sidebar-nav-icon-wrap',
          inToolbar('desktop-shell-toolbar-button-icon'),
        )}
        aria-hidden
      >
        <Icon size={16} strokeWidth={1.75} />
      </i>
      {showLabel && (
        <span
          className={joinClassNames(
            'desktop-sidebar-nav-label',
            inToolbar('desktop-shell-toolbar-button-label'),
          )}
        >
          {label}
        </span>
      )}
      {count > 0 && !shellToolbar && (
        <em className="desktop-sidebar-nav-badge workspace" aria-hidden>
          {count > 99 ? '99+' : count}
        </em>
      )}
    </button>
  );
}
