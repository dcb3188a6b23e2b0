import { Fragment, type ReactNode } from 'react';
import {
  arrangeTitlebarActions,
  type TitlebarActionsSettings,
} from '../../preferences/titlebar-actions-settings.ts';
import type { TitlebarAction } from '../window-feature.ts';

interface TitlebarActionGroupOptions {
  readonly actions: readonly TitlebarAction[];
  readonly settings: TitlebarActionsSettings;
  /** The toolbar is for a window whose title bar belongs to the system. */
  readonly placement?: 'titlebar' | 'toolbar';
  /** All of them unless given. */
  readonly visibleGroups?: readonly TitlebarAction['group'][];
}

/** What tells of the application, then the others in the user's order, with a divider between different groups. */
export function buildTitlebarActionGroups({
  actions,
  settings,
  placement = 'titlebar',
  visibleGroups,
}: TitlebarActionGroupOptions): ReactNode {
  const entries = [
    ...actions.filter(({ group }) => group === 'app-status'),
    ...arrangeTitlebarActions(listOwnChoices(actions), settings).filter(
      ({ id }) => settings.enabled[id] !== false,
    ),
  ];
  if (placement === 'toolbar') {
    entries.sort((a, b) => Number(a.id === 'terminal') - Number(b.id === 'terminal')); // the terminal comes last
  }
  const shown = visibleGroups ? entries.filter(({ group }) => visibleGroups.includes(group)) : entries;
  return shown.map(({ group, id, button }, index) => (
    <Fragment key={id}>
      {index > 0 && shown[index - 1]?.group !== group && (
        <span className="desktop-titlebar-action-divider" aria-hidden />
      )}
      {button}
    </Fragment>
  ));
}

/** Those that the user can hide and arrange. */
export function listOwnChoices(actions: readonly TitlebarAction[]): readonly TitlebarAction[] {
  return actions.filter(({ group }) => group !== 'app-status');
}
