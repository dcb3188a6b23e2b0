/*
 * Renders the window's navigation buttons: one for each view in a given list, and separate ones
 * for settings, plugins and feedback. They all go through the private `NavigationButton`, which
 * draws the icon, the optional label and the shared classes, and takes anything else as plain
 * button attributes. State stays with the caller: the open view, the open dialogs and the source
 * control data come in as props, and clicks go out through callbacks.
 */
import { Blocks, Cloud, Folder, GitBranch, Settings, type LucideIcon, type LucideProps } from 'lucide-react';
import type { ComponentProps, ComponentType, ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { PageMessageId } from '#localization/message-ids.ts';
import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { FeedbackHelpIcon } from '../../feedback/feedback-help-icon.tsx';
import { describeGitBubble, summarizeGitBubble } from './git-bubble.ts';

export interface NavigationButtonLook {
  readonly buttonClassName: string;
  /** The button stands in the toolbar, not below the files. */
  readonly shellToolbar?: boolean;
  readonly showLabel?: boolean;
}

/** What the window can show beside the documents. */
export type ShellView = 'data' | 'git' | 'cloud';

interface ShellNavigationItem {
  readonly view: ShellView;
  readonly icon: LucideIcon;
  readonly labelId: PageMessageId;
}

/**
 * The buttons appear in the order of the list they are given, and `view` serves as the React key,
 * so a view may occur only once in it.
 */
export const SHELL_NAVIGATION_ITEMS: readonly ShellNavigationItem[] = [
  { view: 'data', icon: Folder, labelId: 'shell.navigation.files' },
  { view: 'git', icon: GitBranch, labelId: 'shell.navigation.git' },
  { view: 'cloud', icon: Cloud, labelId: 'shell.navigation.cloud' },
];

/** What source control tells the window. */
export interface WorkbenchGitState {
  /** Null until the repository has been read. */
  readonly gitStatus: WorkspaceGitStatus | null;
  readonly gitIncomingCount: number;
  readonly gitOperationLoading: boolean;
}

interface ShellNavigationButtonsProps extends NavigationButtonLook {
  readonly items: readonly ShellNavigationItem[];
  readonly activeView: ShellView | null;
  /** Null while the window has no source control. */
  readonly git: WorkbenchGitState | null;
  readonly onNavigate: (view: ShellView) => void;
}

/**
 * Whatever is not named here is the look, which is passed on to each button unchanged. Only the
 * `git` entry gets a count, a busy state and a title of its own; the others keep their label as
 * the title.
 */
export function ShellNavigationButtons({
  items,
  activeView,
  git,
  onNavigate,
  ...look
}: ShellNavigationButtonsProps): ReactNode {
  const { t } = useLocalization();
  // With no source control the defaults stand in, so the code below needs no null checks: no
  // status, nothing incoming, nothing running.
  const { gitStatus = null, gitIncomingCount = 0, gitOperationLoading = false } = git ?? {};
  const summary = summarizeGitBubble(gitStatus, gitIncomingCount, gitOperationLoading);
  return items.map(({ view, icon, labelId }) => {
    const isGit = view === 'git';
    // Adds local changes to what the summary reports as incoming: 3 entries and 2 incoming give 5.
    // A status not yet read counts as 0 entries, and a total of 0 leaves out both the badge and
    // the longer accessible name.
    const count = isGit ? (gitStatus?.entries.length ?? 0) + summary.remoteIncoming : 0;
    return (
      <NavigationButton
        key={view}
        {...look}
        icon={icon}
        label={t(labelId)}
        active={view === activeView}
        {...(count > 0 && {
          'aria-label': t('shell.navigation.withChanges', { view: t(labelId), count }),
        })}
        {...(isGit && summary.active && { title: describeGitBubble(summary, t) })}
        aria-current={view === activeView ? 'page' : undefined}
        aria-busy={(isGit && summary.operationActive) || undefined}
        data-navigation-item={view}
        onClick={() => onNavigate(view)}
      >
        {count > 0 && !look.shellToolbar && (
          <em className="desktop-sidebar-nav-badge workspace" aria-hidden>
            {count > 99 ? '99+' : count}
          </em>
        )}
      </NavigationButton>
    );
  });
}

export function SettingsNavigationButton({
  settingsOpen = false,
  onOpenSettings,
  ...look
}: NavigationButtonLook & {
  /**
   * Undefined is accepted and treated as closed, as the default in the signature shows.
   */
  readonly settingsOpen?: boolean | undefined;
  readonly onOpenSettings: () => void;
}): ReactNode {
  const { t } = useLocalization();
  return (
    <NavigationButton
      {...look}
      {...opensDialog('settings', settingsOpen)}
      icon={Settings}
      label={t('shell.navigation.settings')}
      onClick={onOpenSettings}
    />
  );
}

export function PluginsNavigationButton({
  pluginsOpen = false,
  onOpenPlugins,
  ...look
}: NavigationButtonLook & {
  readonly pluginsOpen?: boolean | undefined;
  readonly onOpenPlugins: () => void;
}): ReactNode {
  const { t } = useLocalization();
  return (
    <NavigationButton
      {...look}
      {...opensDialog('plugins', pluginsOpen)}
      icon={Blocks}
      label={t('shell.navigation.plugins')}
      onClick={onOpenPlugins}
    />
  );
}

/**
 * Takes no open state, so its button is never marked active or expanded.
 */
export function FeedbackNavigationButton({
  onOpenFeedback,
  ...look
}: NavigationButtonLook & { readonly onOpenFeedback: () => void }): ReactNode {
  const { t } = useLocalization();
  return (
    <NavigationButton
      {...look}
      {...opensDialog('feedback', false)}
      icon={FeedbackHelpIcon}
      label={t('shell.feedback.label')}
      onClick={onOpenFeedback}
    />
  );
}

/**
 * Keeps the highlight and the announced state of a dialog button in step, since both come from
 * `isOpen`. `as const` preserves the literal 'dialog'; widened to a string, it would not fit the
 * type of `aria-haspopup`.
 */
function opensDialog(item: string, isOpen: boolean) {
  return {
    active: isOpen,
    'aria-haspopup': 'dialog',
    'aria-expanded': isOpen,
    'data-navigation-item': item,
  } as const;
}

/**
 * Adds to the attributes of a native button, which is how `onClick`, `data-` and ARIA values get
 * through without being listed.
 */
interface NavigationButtonProps extends NavigationButtonLook, ComponentProps<'button'> {
  readonly icon: ComponentType<LucideProps>;
  readonly label: string;
  readonly active: boolean;
}

/**
 * The remaining attributes are spread after `title` and `aria-label`, so a caller's value replaces
 * the label used by default; the git title and the name with a count rely on this order. A
 * `className` passed that way would also replace the computed one, so classes belong in
 * `buttonClassName`.
 */
function NavigationButton({
  icon: Icon,
  label,
  active,
  buttonClassName,
  shellToolbar = false,
  showLabel = false,
  children,
  ...attributes
}: NavigationButtonProps): ReactNode {
  // Yields false outside the toolbar, so the extra class is added only there.
  const inToolbar = (className: string) => shellToolbar && className;
  return (
    <button
      type="button"
      className={joinClassNames(buttonClassName, active && 'active')}
      title={label}
      aria-label={label}
      {...attributes}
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
      {children}
    </button>
  );
}
