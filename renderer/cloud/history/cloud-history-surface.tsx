/*
 * Shows a project's cloud commits as a list, with the details of one of them beside it.
 * `useCloudHistory` delivers the commits and loads more, while this component holds only the id of
 * the selected commit. On each render `findSelectedCommit` turns that id into an index, which
 * serves `commits` and `rows` alike, since there is one row for each commit in the same order.
 * Pressing a row just stores its id, and the details follow from it.
 */
import { GitBranch, RefreshCw } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from '#ui/kit/controls/button.tsx';
import { useCloud } from '../answers/cloud.ts';
import { explainCloudFailure } from '../answers/cloud-texts.ts';
import type { CloudProjectPageProps } from '../dialog/cloud-page-props.ts';
import { CloudAnswered, OutdatedBand } from '../dialog/cloud-page.tsx';
import { CloudCommitDetail } from './cloud-commit-detail.tsx';
import type { CloudHistory } from './cloud-history.ts';
import './cloud-history-surface.css';
import { CommitList, NoCommits } from './commit-list.tsx';
import { useCloudHistory } from './use-cloud-history.ts';

/** All that the project's cloud holds, and what each commit has changed. */
export function CloudHistorySurface({ projectId, onShow }: CloudProjectPageProps): ReactNode {
  const { t } = useLocalization();
  const { answer, isLoadingMore, moreFailure, loadMore } = useCloudHistory(projectId);
  const { openCloudWebPage } = useCloud();
  // Null until the first commits are there. The render itself sets it below when the commit found
  // has another id; React then renders again at once, and as the ids now agree, it ends there.
  const [selectedId, setSelectedId] = useState<string | null>(null);
  // An index of -1, or 0 in an empty list, finds no commit; then nothing is selected and no
  // details are drawn.
  const index = answer.value ? findSelectedCommit(answer.value, selectedId) : -1;
  const commit = answer.value?.commits[index];
  // Kept, so that what comes later doesn't take its place.
  if (commit && commit.commit_id !== selectedId) setSelectedId(commit.commit_id);
  // A failure to load more takes the place of the note on an incomplete history, since there is
  // room for one message. The commits already read stay visible under either.
  return (
    <section className="cloud-page" aria-label={t('cloud.history.commitHistory')}>
      <OutdatedBand answers={[answer]} onRetry={answer.refresh} />
      <CloudAnswered answer={answer} label={t('cloud.history.loading')}>
        {(history) => (
          <div className="cloud-history">
            <div className="cloud-history-commits">
              <header>
                <h2>{t('cloud.route.history.label')}</h2>
                <IconButton
                  className="cloud-page-refresh"
                  label={t('cloud.history.refresh')}
                  icon={<RefreshCw size={15} strokeWidth={1.75} aria-hidden />}
                  aria-busy={answer.loading}
                  onClick={answer.refresh}
                />
                <IconButton
                  label={t('cloud.route.branches.label')}
                  icon={<GitBranch size={15} strokeWidth={1.75} aria-hidden />}
                  onClick={() => onShow('branches')}
                />
              </header>
              {(moreFailure || history.graph_health === 'degraded') && (
                <p className="cloud-history-note" role="status" dir="auto">
                  {moreFailure ? explainCloudFailure(moreFailure, t) : t('cloud.history.incomplete')}
                </p>
              )}
              {history.rows.length + history.heads.length === 0 ? (
                <NoCommits />
              ) : (
                <CommitList
                  label={t('cloud.history.commitHistory')}
                  rows={history.rows}
                  heads={history.heads}
                  hasMore={history.next_cursor !== null}
                  isLoadingMore={isLoadingMore}
                  selectedCommitId={selectedId}
                  onPress={setSelectedId}
                  onLoadMore={loadMore}
                />
              )}
            </div>
            {commit && (
              <CloudCommitDetail
                commit={commit}
                row={history.rows[index]!}
                onOpenChanges={() => openCloudWebPage('history', projectId, commit.commit_id)}
              />
            )}
          </div>
        )}
      </CloudAnswered>
    </section>
  );
}

/** The one that was selected, as long as it is there; else what the project is at. */
function findSelectedCommit(
  { commits, head_commit_id: head }: CloudHistory,
  selectedId: string | null,
): number {
  // Looking for null finds nothing and gives -1, because commit ids are texts.
  const find = (wanted: string | null): number => commits.findIndex(({ commit_id: id }) => id === wanted);
  const selected = find(selectedId);
  // If the selected commit is gone and the head is at index 2, the answer is 2. If the head isn't
  // among the commits read so far, `find` gives -1 and `Math.max` makes it 0, the first commit.
  return selected < 0 ? Math.max(0, find(head)) : selected;
}
