/*
 * Shows the list of changes or, once a file is selected, its diff with the actions for it. The
 * selection lives in the selectedChange store: setting it opens the detail view, and null leads
 * back. The list stays mounted but hidden meanwhile, and the operation notes move to whichever
 * view is showing. Focus is handed along with it, from the row to the back button and to the row
 * again.
 */
import { ArrowLeft, History } from 'lucide-react';
import { useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from '#ui/kit/controls/button.tsx';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { focusQuietly } from '#ui/kit/overlays/focus.ts';
import { SidebarRoot } from '#ui/kit/sidebar/sidebar.tsx';
import { useGitDisplayMode } from '../display-mode.ts';
import { isLongOperation } from '../git-controller.ts';
import type { GitFeature } from '../git-feature.ts';
import type { WorkingFileSelection } from '../selected-change.ts';
import { DiscardQuestion } from './discard-question.tsx';
import { GitSidebar } from './git-sidebar.tsx';
import { OperationNotes } from './operation-notes.tsx';
import { RepositoryHome } from './repository-home.tsx';
import { WorkingFileActions, WorkingFileDetailView } from './working-file-detail.tsx';
import './git-changes-sidebar.css';

interface GitChangesSidebarProps {
  readonly git: GitFeature;
  /** Relative to the folder. */
  readonly onOpenFile: (path: string) => void;
  readonly onShowFailure: () => void;
  readonly onOpenAddress: (address: string) => void;
  /** Whoever has left it with the keyboard goes on where they entered it. */
  readonly comesFromHistory: boolean;
}

/** The changes of the project, or one of them in detail. */
export function GitChangesSidebar({
  git,
  onOpenFile,
  onShowFailure,
  onOpenAddress,
  comesFromHistory,
}: GitChangesSidebarProps): ReactNode {
  const { t } = useLocalization();
  const { controller, selectedChange, history } = git;
  const state = useStoreState(controller);
  const { selection } = useStoreState(selectedChange);
  /** The row that was chosen. It has the focus again afterwards. */
  const opener = useRef<Element | null>(null);
  const isOpen = selection !== null;
  // Runs when the detail view opens or closes, and acts on closing. It must be a layout effect:
  // the list is visible again by then, so the row can take the focus before anything is painted.
  useLayoutEffect(() => {
    if (isOpen || !(opener.current instanceof HTMLElement)) return;
    // Removing the focused element leaves the focus on the body. If it is anywhere else, the user
    // has moved on and it is not pulled back.
    if (document.activeElement === document.body) focusQuietly(opener.current);
    opener.current = null;
  }, [isOpen]);
  return (
    <SidebarRoot
      aria-label={t('source-control.label.changes')}
      onKeyDown={(event) => {
        if (!isOpen || event.key !== 'Escape') return;
        // Keeps the same key press from also reaching handlers further out, so one Escape closes
        // just the detail view.
        event.stopPropagation();
        selectedChange.select(null);
      }}
    >
      {selection && <SelectedChangeView {...{ git, selection, onOpenFile, onShowFailure }} />}
      {/* It stays, with its place in the lists. */}
      <div className="git-pane-list" hidden={isOpen}>
        <header className="git-pane-header">
          <h2>{t('source-control.label.changes')}</h2>
          <RepositoryHome
            identity={state.status?.effectiveHosting.identity ?? null}
            onOpenAddress={onOpenAddress}
          />
          <IconButton
            ref={comesFromHistory ? takeLostFocus : undefined}
            label={t('source-control.history.title')}
            icon={<History size={15} strokeWidth={1.75} />}
            onClick={history.open}
          />
        </header>
        {!isOpen && <OperationNotes {...{ state, onShowFailure }} />}
        <GitSidebar
          state={state}
          actions={controller}
          selection={selection}
          onSelect={(selected) => {
            // A conflict opens the file itself and leaves the selection as it is, so the list
            // stays in view.
            if (selected.status === 'conflict') {
              onOpenFile(selected.path); // where one can choose what stays
              return;
            }
            // Has to be read before the selection is set, because the detail view moves the focus
            // to its back button as soon as it is mounted.
            opener.current = document.activeElement;
            selectedChange.select(selected);
          }}
        />
      </div>
    </SidebarRoot>
  );
}

/**
 * Mounted while a file is selected. The file comes in as a prop, whereas its diff, loading and
 * error state are read from the same selectedChange store; retrying selects the same file again.
 */
function SelectedChangeView({
  git: { controller, selectedChange, readRevisions },
  selection,
  onOpenFile,
  onShowFailure,
}: Omit<GitChangesSidebarProps, 'onOpenAddress' | 'comesFromHistory'> & {
  readonly selection: WorkingFileSelection;
}): ReactNode {
  const { t } = useLocalization();
  const state = useStoreState(controller);
  const knowsStaging = useGitDisplayMode(state.status) === 'professional';
  const { diff, loading, error } = useStoreState(selectedChange);
  const [isDiscarding, setIsDiscarding] = useState(false);
  const backButton = useRef<HTMLButtonElement>(null);
  // The empty dependency list makes this run on mounting alone, so a change of selection while the
  // view is open does not move the focus.
  useLayoutEffect(() => backButton.current?.focus({ preventScroll: true }), []);
  // The controller takes lists of paths, so staging, unstaging and discarding share this list of
  // one.
  const paths = [selection.path];
  return (
    <>
      <header className="git-pane-header">
        <IconButton
          ref={backButton}
          label={t('shared-ui.navigation.back')}
          icon={<ArrowLeft className="mv-directional-icon" size={15} strokeWidth={1.75} />}
          onClick={() => selectedChange.select(null)}
        />
        <h2 className="mv-visually-hidden">{t('source-control.label.changes')}</h2>
        <span className="fill" />
        <WorkingFileActions
          knowsStaging={knowsStaging}
          selection={selection}
          disabled={isLongOperation(state.operation)}
          onStage={() => void controller.stagePaths(paths)}
          onUnstage={() => void controller.unstagePaths(paths)}
          onDiscard={() => setIsDiscarding(true)}
          onOpenFile={onOpenFile}
        />
      </header>
      <OperationNotes {...{ state, onShowFailure }} />
      <div className="git-pane-content" data-mv-scrollbar="content">
        <WorkingFileDetailView
          {...{ selection, diff, loading, error, readRevisions, onOpenFile }}
          onRetry={() => selectedChange.select(selection)}
        />
      </div>
      {isDiscarding && (
        <DiscardQuestion
          resources={[selection]}
          onCancel={() => setIsDiscarding(false)}
          onConfirm={() => {
            // The question goes away before the discard starts, so it cannot be confirmed twice
            // while that runs.
            setIsDiscarding(false);
            void controller.discardPaths(paths, !knowsStaging);
          }}
        />
      )}
    </>
  );
}

/**
 * Used as a callback ref: React passes the button on mounting and null on unmounting. Being
 * defined outside the component it stays the same function between renders, so an ordinary render
 * does not call it again. It takes the focus just when nothing else has it.
 */
function takeLostFocus(button: HTMLButtonElement | null): void {
  if (button && document.activeElement === document.body) focusQuietly(button);
}
