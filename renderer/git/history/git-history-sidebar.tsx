/*
 * Shows the commits of a repository as a list and one chosen commit in detail, with a single back
 * action for both. A chosen row goes to the history store through selectCommit, and the
 * selectedCommitId that comes back decides which of the two is visible. The list remains mounted
 * under the detail, so the days collapsed in it survive the visit. An error, or a project without
 * a repository, takes the place of the list. Focus follows each switch between the two.
 */
import { ArrowLeft } from 'lucide-react';
import { useLayoutEffect, useRef, type ReactNode } from 'react';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from '#ui/kit/controls/button.tsx';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { focusQuietly } from '#ui/kit/overlays/focus.ts';
import { SidebarRoot } from '#ui/kit/sidebar/sidebar.tsx';
import { describeGitFailure } from '../describe-git-failure.ts';
import type { GitFeature } from '../git-feature.ts';
import { GitRepositorySetup } from '../views/git-repository-setup.tsx';
import { LocalCommitDetail } from './local-commit-detail.tsx';
import { LocalHistoryList } from './local-history-list.tsx';

/** The commits of the project, or one of them in detail. */
export function GitHistorySidebar({ git }: { readonly git: GitFeature }): ReactNode {
  const { controller, history } = git;
  const { t } = useLocalization();
  const { status, operation, failure } = useStoreState(controller);
  const state = useStoreState(history);
  const commits = state.graph?.allCommits ?? [];
  // The selection counts only if its commit is among the loaded ones. An id that the graph does
  // not hold leaves the list visible instead of an empty detail.
  const selected = commits.find(({ commit_id: id }) => id === state.selectedCommitId);
  // One step at a time: from the detail to the list, and from the list out of the history. The
  // button and Escape share it.
  const back = selected ? history.leaveCommit : history.close;
  const isOpen = selected !== undefined;
  const backButton = useRef<HTMLButtonElement>(null);
  /** The row that was chosen. It has the focus again afterwards. */
  const opener = useRef<Element | null>(null);
  // This has to run after the DOM has changed, since a row inside the hidden list cannot take the
  // focus. On the way back the chosen row is tried first; if it has been removed, the focus is
  // still on the body and the back button takes it. On the first run there is no opener, so a
  // focus held elsewhere is left alone.
  useLayoutEffect(() => {
    if (!isOpen && opener.current instanceof HTMLElement) focusQuietly(opener.current);
    // Else the button that has led here is gone.
    if (isOpen || document.activeElement === document.body) focusQuietly(backButton.current!);
  }, [isOpen]);
  return (
    <SidebarRoot
      aria-label={t('source-control.history.ariaLabel')}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return;
        // Handlers further out would otherwise act on the same key press and go back more than one
        // step.
        event.stopPropagation();
        back();
      }}
    >
      <header className="git-pane-header">
        <IconButton
          ref={backButton}
          label={t('shared-ui.navigation.back')}
          icon={<ArrowLeft className="mv-directional-icon" size={15} strokeWidth={1.75} />}
          onClick={back}
        />
        <h2>{t('source-control.history.title')}</h2>
      </header>
      {selected && (
        <div className="git-pane-content" data-mv-scrollbar="content">
          <LocalCommitDetail
            commit={selected}
            detail={state.detail}
            loading={state.detailLoading}
            error={state.detailError}
            isHead={selected.commit_id === status?.headCommitId}
          />
        </div>
      )}
      {/* It stays, with its place in the list. */}
      <div className="git-pane-list" hidden={isOpen}>
        {state.error !== null ? (
          <p className="git-note danger" role="alert" dir="auto">
            {explainFailure(state.error, t)}
          </p>
        ) : status?.isRepo === false ? (
          <GitRepositorySetup
            pending={operation === 'init'}
            error={failure && describeGitFailure(failure, t)}
            onEnable={() => void controller.initialize()}
          />
        ) : (
          <LocalHistoryList
            commits={commits}
            selectedCommitId={state.selectedCommitId}
            status={status}
            loading={state.loading || status === null}
            onSelectCommit={(commitId) => {
              // Read before the selection changes, because the list is hidden as soon as the
              // detail opens.
              opener.current = document.activeElement;
              history.selectCommit(commitId);
            }}
          />
        )}
      </div>
    </SidebarRoot>
  );
}
