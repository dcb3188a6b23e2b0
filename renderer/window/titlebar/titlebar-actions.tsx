import { PanelRight } from 'lucide-react';
import { Fragment, type ReactNode } from 'react';
import type { PageMessageId } from '#localization/message-ids.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { IconButton } from '#ui/kit/controls/button.tsx';
import type { TitlebarActionsSettings } from '../../preferences/titlebar-actions-settings.ts';
import {
  describeTitlebarGitStatus,
  TitlebarGitStatus,
  type GitChangesStatus,
} from './titlebar-git-status.tsx';

type TitlebarActionGroup = 'app-status' | 'header' | 'right-sidebar';

interface TitlebarActionEntry {
  readonly group: TitlebarActionGroup;
  readonly id: string;
  readonly node: ReactNode;
}

/** A tool that a title bar action opens and closes. */
export interface ToggledTool {
  readonly onToggle: () => void;
  readonly sidebarOpen: boolean;
  /** Something in it waits for the user. */
  readonly isWaiting?: boolean;
}

interface TitlebarActionContext {
  readonly t: MessageFormatter;
  /** The toolbar is for a window whose title bar belongs to the system. */
  readonly placement: 'titlebar' | 'toolbar';
  /** Null while the window has no such tool. */
  readonly terminal: ToggledTool | null;
  readonly changes: (ToggledTool & { readonly status: GitChangesStatus }) | null;
}

interface TitlebarActionDefinition {
  readonly id: string;
  readonly labelId: PageMessageId;
  /** Null when it isn't available. */
  readonly render: (context: TitlebarActionContext) => ReactNode;
  /** The tool that it opens in the right sidebar. */
  readonly linkedRightSidebarToolId?: string;
}

const TITLEBAR_ACTIONS: readonly TitlebarActionDefinition[] = [
  {
    id: 'changes',
    labelId: 'shell.titlebar.changes',
    render({ t, changes }) {
      if (!changes) return null;
      const label = t('shell.titlebar.changes');
      return (
        <IconButton
          className={joinClassNames('desktop-titlebar-changes', changes.sidebarOpen && 'active')}
          label={describeTitlebarGitStatus(t, label, changes.status)}
          title={label}
          aria-pressed={changes.sidebarOpen}
          icon={<TitlebarGitStatus status={changes.status} showIdleEntry />}
          onClick={changes.onToggle}
        />
      );
    },
  },
  {
    id: 'terminal',
    labelId: 'shell.titlebar.terminal',
    linkedRightSidebarToolId: 'terminal',
    render({ t, terminal }) {
      if (!terminal) return null;
      const { sidebarOpen, isWaiting, onToggle } = terminal;
      const label = t('shell.titlebar.terminal');
      const isMissed = isWaiting && !sidebarOpen;
      return (
        <IconButton
          className={joinClassNames(sidebarOpen && 'active', isMissed && 'desktop-titlebar-waiting')}
          label={isMissed ? `${label}: ${t('agent.approval.waiting')}` : label}
          aria-pressed={sidebarOpen}
          icon={<PanelRight size={14} strokeWidth={1.75} aria-hidden />}
          onClick={onToggle}
        />
      );
    },
  },
];

export interface TitlebarActionName {
  readonly id: string;
  readonly label: string;
}

/** The available actions, also those that the user has hidden. */
export function listTitlebarActions(context: TitlebarActionContext): readonly TitlebarActionName[] {
  return TITLEBAR_ACTIONS.filter(({ render }) => render(context) !== null).map(({ id, labelId }) => ({
    id,
    label: context.t(labelId),
  }));
}

interface TitlebarActionGroupOptions {
  readonly context: TitlebarActionContext;
  readonly settings: TitlebarActionsSettings;
  /** Shown first, while there is an update. */
  readonly updateButton?: ReactNode;
  /** All of them unless given. */
  readonly visibleGroups?: readonly TitlebarActionGroup[];
}

/** The actions in the user's order, with a divider between different groups. */
export function buildTitlebarActionGroups({
  context,
  settings,
  updateButton = null,
  visibleGroups,
}: TitlebarActionGroupOptions): ReactNode {
  const entries: TitlebarActionEntry[] = [];
  if (updateButton !== null) entries.push({ group: 'app-status', id: 'app-update', node: updateButton });
  for (const id of settings.order) {
    const action = TITLEBAR_ACTIONS.find((known) => known.id === id);
    const node = action && settings.enabled[id] === true ? action.render(context) : null;
    if (action && node !== null) {
      entries.push({ group: action.linkedRightSidebarToolId ? 'right-sidebar' : 'header', id, node });
    }
  }
  if (context.placement === 'toolbar') {
    entries.sort((a, b) => Number(a.id === 'terminal') - Number(b.id === 'terminal')); // the terminal comes last
  }
  const shown = visibleGroups ? entries.filter(({ group }) => visibleGroups.includes(group)) : entries;
  return shown.map(({ group, id, node }, index) => (
    <Fragment key={id}>
      {index > 0 && shown[index - 1]?.group !== group && (
        <span className="desktop-titlebar-action-divider" aria-hidden />
      )}
      {node}
    </Fragment>
  ));
}
