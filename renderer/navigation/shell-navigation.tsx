/*
 * Draws the bar of icon buttons at the bottom of the sidebar, in two groups: views to switch
 * between and dialogs to open. It holds no state of its own: the active view, the open dialogs and
 * the Git figures come in as props, and clicks go out through callbacks. The view buttons share
 * one Git summary, which only the Git button shows, as a badge, a longer label and a busy mark.
 * Dialog buttons appear only where their callback is given, except the one for the settings, which
 * is always there.
 */
import { Blocks, Cloud, Folder, GitBranch, Settings, type LucideIcon, type LucideProps } from 'lucide-react';
import type { ComponentType, ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { PageMessageId } from '#localization/message-ids.ts';
import type { WorkspaceGitStatus } from '#shared/workspace-git-status.ts';
import { joinClassNames } from '#ui/controls/class-names.ts';
import { FeedbackHelpIcon } from '../feedback/feedback-help-icon.tsx';
import { describeGitBubble, summarizeGitBubble } from './git-bubble.ts';
import './shell-navigation.css';

/**
 * These values also end up in data-navigation-item, so renaming one changes the attribute that the
 * page carries.
 */
export type WorkbenchView = 'data' | 'git' | 'cloud';

interface ShellNavigationItem {
  readonly view: WorkbenchView;
  readonly icon: LucideIcon;
  readonly labelId: PageMessageId;
}

/**
 * The order here is the order of the buttons on the screen.
 */
const NAVIGATION_ITEMS: readonly ShellNavigationItem[] = [
  { view: 'data', icon: Folder, labelId: 'shell.navigation.files' },
  { view: 'git', icon: GitBranch, labelId: 'shell.navigation.git' },
  { view: 'cloud', icon: Cloud, labelId: 'shell.navigation.cloud' },
];

interface SidebarFooterBarProps {
  readonly activeView: WorkbenchView;
  /** The views that this window has. */
  readonly availableViews: readonly WorkbenchView[];
  readonly onNavigate: (view: WorkbenchView) => void;
  /** Null until the repository has been read. */
  readonly gitStatus?: WorkspaceGitStatus | null;
  /**
   * Left out, it counts as 0.
   */
  readonly gitIncomingCount?: number;
  readonly gitOperationLoading?: boolean;
  readonly pluginsOpen?: boolean;
  /** Absent while viewer plug-ins are switched off. */
  readonly onOpenPlugins?: (() => void) | undefined;
  readonly settingsOpen: boolean;
  readonly onOpenSettings: () => void;
  /** Absent while there is no way to send any. */
  readonly onOpenFeedback?: (() => void) | undefined;
}

/** Buttons below the files: the views of the window at the start, its dialogs at the end. */
export function SidebarFooterBar(props: SidebarFooterBarProps): ReactNode {
  // The whole props go on to the view buttons; only what decides which buttons exist, or what they
  // open, is taken out here.
  const { availableViews, onOpenFeedback, onOpenPlugins, onOpenSettings } = props;
  const { t } = useLocalization();
  return (
    <nav
      className="desktop-sidebar-footer-bar desktop-sidebar-navigation-surface horizontal"
      aria-label={t('shell.navigation.ariaLabel')}
      data-placement="bottom"
      data-orientation="horizontal"
    >
      {/* One view alone needs no way to it. */}
      <div className="desktop-sidebar-footer-actions desktop-sidebar-footer-actions-left">
        {availableViews.length > 1 && <ShellNavigationButtons {...props} />}
      </div>
      <div className="desktop-sidebar-footer-actions">
        {onOpenFeedback && (
          <DialogButton
            item="feedback"
            icon={FeedbackHelpIcon}
            label={t('shell.feedback.label')}
            open={false}
            onOpen={onOpenFeedback}
          />
        )}
        {onOpenPlugins && (
          <DialogButton
            item="plugins"
            icon={Blocks}
            label={t('shell.navigation.plugins')}
            open={props.pluginsOpen ?? false}
            onOpen={onOpenPlugins}
          />
        )}
        <DialogButton
          item="settings"
          icon={Settings}
          label={t('shell.navigation.settings')}
          open={props.settingsOpen}
          onOpen={onOpenSettings}
        />
      </div>
    </nav>
  );
}

function ShellNavigationButtons(props: SidebarFooterBarProps): ReactNode {
  // The default turns a missing status into null, so both are handled as a repository that has not
  // been read.
  const { activeView, availableViews, onNavigate, gitStatus = null } = props;
  const { t } = useLocalization();
  const summary = summarizeGitBubble(
    gitStatus,
    props.gitIncomingCount ?? 0,
    props.gitOperationLoading ?? false,
  );
  // Filtering the fixed list keeps its order whatever the order of availableViews: ['git', 'data']
  // still gives the files first and Git second.
  return NAVIGATION_ITEMS.filter(({ view }) => availableViews.includes(view)).map(
    ({ view, icon: Icon, labelId }) => {
      // Only the Git button can carry a badge, and only while the summary is active.
      const hasChanges = view === 'git' && summary.active;
      // The badge is hidden from screen readers, so its number has to be in the label. With 120
      // changes the badge reads 99+, while the label gets the full 120.
      const label = hasChanges
        ? t('shell.navigation.withChanges', { view: t(labelId), count: summary.changeCount })
        : t(labelId);
      // The tooltip can say more than the label, as it describes the whole summary. When no Git
      // operation runs, aria-busy becomes undefined and the attribute is left out.
      return (
        <button
          key={view}
          type="button"
          className={joinClassNames('desktop-sidebar-footer-button', view === activeView && 'active')}
          aria-label={label}
          title={hasChanges ? describeGitBubble(summary, t) : label}
          aria-current={view === activeView ? 'page' : undefined}
          aria-busy={(view === 'git' && summary.operationActive) || undefined}
          data-navigation-item={view}
          onClick={() => onNavigate(view)}
        >
          <i className="desktop-sidebar-nav-icon-wrap" aria-hidden>
            <Icon size={16} strokeWidth={1.75} />
          </i>
          {hasChanges && (
            <em className="desktop-sidebar-nav-badge workspace" aria-hidden>
              {summary.changeCount > 99 ? '99+' : summary.changeCount}
            </em>
          )}
        </button>
      );
    },
  );
}

interface DialogButtonProps {
  readonly item: 'feedback' | 'plugins' | 'settings';
  /**
   * Wider than LucideIcon, because the feedback icon is a component of this application.
   */
  readonly icon: ComponentType<LucideProps>;
  readonly label: string;
  /**
   * Sets both the active look and aria-expanded. The feedback button always passes false, so it
   * never looks open.
   */
  readonly open: boolean;
  readonly onOpen: () => void;
}

/**
 * The icon is hidden from screen readers, so the label is the only name of the button; it serves
 * as the tooltip too.
 */
function DialogButton({ item, icon: Icon, label, open, onOpen }: DialogButtonProps): ReactNode {
  return (
    <button
      type="button"
      className={joinClassNames('desktop-sidebar-footer-button', open && 'active')}
      title={label}
      aria-label={label}
      aria-haspopup="dialog"
      aria-expanded={open}
      data-navigation-item={item}
      onClick={onOpen}
    >
      <i className="desktop-sidebar-nav-icon-wrap" aria-hidden>
        <Icon size={16} strokeWidth={1.75} />
      </i>
    </button>
  );
}
