/*
 * Draws the branches of a project as one graph, taken from the workspace's own git repository or
 * from the project's cloud history. `isLocal` is worked out anew on each render and decides which
 * rows are drawn, which answer's loading state is shown and whether there are further pages. Both
 * sources come down to the same pair of `rows` and `heads`, so a single `CommitList` serves them.
 * Above it, `BranchFigures` sums up what is drawn.
 */
import { ExternalLink } from 'lucide-react';
import { useMemo, type ReactNode } from 'react';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitBranchGraph } from '#shared/git/workspace-git-history.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { useCloud, type AskedAnswer } from '../answers/cloud.ts';
import { explainCloudFailure } from '../answers/cloud-texts.ts';
import type { CloudProjectPageProps } from '../dialog/cloud-page-props.ts';
import { CloudAnswered, CloudPage } from '../dialog/cloud-page.tsx';
import './cloud-branches-page.css';
import { CommitList, NoCommits } from './commit-list.tsx';
import { buildGitTopologyRows } from './git-graph-rows.ts';
import type { HistoryLaneRow } from './history-row.ts';
import { useCloudHistory } from './use-cloud-history.ts';
import { useLocalGitTopology } from './use-local-graph.ts';

/** All branches in one graph: those of this computer or, while nothing is committed there, those of the cloud. */
export function CloudBranchesPage({ projectId, workspace, git, onShow }: CloudProjectPageProps): ReactNode {
  const { t } = useLocalization();
  const { openCloudWebPage } = useCloud();
  const local = useLocalGitTopology(workspace.path, git);
  const graph = local.value;
  // One commit in either list is enough.
  const hasCommits = graph !== null && graph.allCommits.length + graph.commits.length > 0;
  // With no graph and no failure yet, the local side is still being read and counts as local, so
  // the cloud isn't asked too early. A graph without commits, or a failure without a graph, turns
  // to the cloud.
  const isLocal = hasCommits || (graph === null && local.failure === null);
  // A hook must run on every render, so null takes the place of the project while the local graph
  // is shown.
  const cloud = useCloudHistory(isLocal ? null : projectId);
  const topology = useMemo(() => graph && buildGitTopologyRows(graph), [graph]);
  // The two values differ in type, hence `unknown`; the callback below ignores its argument and
  // reads `shown` instead.
  const asked: AskedAnswer<unknown> = isLocal ? local : cloud.answer;
  const shown = isLocal ? topology : cloud.answer.value;
  const note = isLocal && topology?.shape === 'missing' ? t('cloud.branches.notDrawn') : null;
  // A failure that is null stays null through `&&`, so `??` goes on to the next. The local one
  // comes first, and may stand above commits that came from the cloud.
  const failure =
    (local.failure && explainFailure(local.failure, t)) ??
    (cloud.moreFailure && explainCloudFailure(cloud.moreFailure, t));
  return (
    <CloudPage
      title={t('cloud.route.branches.label')}
      onBack={() => onShow('history')}
      answers={isLocal ? [local] : [local, cloud.answer]}
      actions={
        <Button
          leadingIcon={<ExternalLink size={14} strokeWidth={1.75} aria-hidden />}
          onClick={() => openCloudWebPage('branches', projectId)}
        >
          {t('cloud.common.openWeb')}
        </Button>
      }
    >
      {(failure ?? note) !== null && (
        <p className="cloud-history-note" role="status" dir="auto">
          {failure ?? note}
        </p>
      )}
      <CloudAnswered answer={asked} label={t('cloud.history.loading')}>
        {() =>
          shown && shown.rows.length + shown.heads.length > 0 ? (
            <>
              <BranchFigures {...{ graph, heads: shown.heads, commits: shown.rows.length }} />
              <CommitList
                isWide
                label={t('cloud.branches.allHistory')}
                rows={shown.rows}
                heads={shown.heads}
                hasMore={!isLocal && cloud.answer.value?.next_cursor !== null}
                isLoadingMore={cloud.isLoadingMore}
                onLoadMore={cloud.loadMore}
                onPress={(commitId) => openCloudWebPage('branches', projectId, commitId)}
              />
            </>
          ) : (
            <NoCommits />
          )
        }
      </CloudAnswered>
    </CloudPage>
  );
}

interface BranchFiguresProps {
  readonly graph: GitBranchGraph | null;
  readonly commits: number;
  readonly heads: readonly HistoryLaneRow[];
}

function BranchFigures({ graph, commits, heads }: BranchFiguresProps): ReactNode {
  const { t } = useLocalization();
  const branches = graph?.branches ?? [];
  const remote = branches.filter((branch) => branch.remote).length;
  // `as const` keeps the ids as literals, which the translation keys are built from. Of 5 branches
  // with 2 remote ones, 3 count as local. Figures of zero are left out, as both branch counts are
  // without a graph.
  const figures = [
    ['commitCount', commits],
    ['localCount', branches.length - remote],
    ['remoteCount', remote],
    ['refOnlyCount', heads.length],
  ] as const;
  // Without a branch marked as current, the graph's own `branch` is used; its value "detached" is
  // a state to be translated, not a name.
  const current = branches.find((branch) => branch.current)?.name ?? graph?.branch;
  return (
    <p className="cloud-branches-figures">
      {current && <bdi>{current === 'detached' ? t('shell.branch.detached') : current}</bdi>}
      {figures.map(
        ([id, count]) => count > 0 && <span key={id}>{t(`cloud.branches.${id}`, { count })}</span>,
      )}
    </p>
  );
}
