/*
 * Draws one line of the commit history: the row's part of the graph, a HEAD mark, the title, the
 * labels, and the id, change counts and origin where they are wanted. A row with a commit becomes
 * a button that hands its commit id to the caller, while a branch without its commit is a plain
 * block that can't be pressed. Both wrap the same content. No state is kept here, since selection,
 * width and graph measures come in as props.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { LineCounts } from '../../git/diff/line-counts.tsx';
import { formatCloudRelativeTime } from '../answers/cloud-texts.ts';
import { HistoryGraph, type GraphSpace } from './history-graph.tsx';
import { HEAD, type HistoryChangeStats, type HistoryLaneRow } from './history-row.ts';
import './commit-row.css';

interface CommitRowProps {
  readonly row: HistoryLaneRow;
  readonly space: GraphSpace;
  readonly rowHeight: number;
  readonly isSelected: boolean;
  readonly isWide: boolean;
  readonly onPress: (commitId: string) => void;
}

/** A commit with its part of the graph, or the name of a branch that ends elsewhere. */
export function CommitRow({ row, space, rowHeight, isSelected, isWide, onPress }: CommitRowProps): ReactNode {
  const { t } = useLocalization();
  const { commitId, kind, stats } = row;
  // Made once, as it is both the visible text and the tooltip, to which a button adds the short
  // id.
  const title = formatHistoryRowTitle(row, t);
  const content = (
    <>
      <HistoryGraph row={row} space={space} rowHeight={rowHeight} />
      <HeadLabel row={row} />
      <bdi className="cloud-commit-title">{title}</bdi>
      <RefLabels row={row} />
      {(isWide || kind === 'ref') && commitId !== null && <code dir="ltr">{shortCommitId(commitId)}</code>}
      {stats && <ChangeStats stats={stats} />}
      {isWide && <Origin row={row} />}
    </>
  );
  // Both tests are needed: a ref row can carry the id of a commit that is not in the list, and the
  // type allows null for a commit row. After this, commitId is a string, as onPress requires.
  if (kind === 'ref' || commitId === null) {
    return (
      <div className="cloud-commit" data-history-row-kind={kind} title={title}>
        {content}
      </div>
    );
  }
  return (
    <button
      type="button"
      className={joinClassNames('cloud-commit', isSelected && 'active')}
      data-history-row-kind={kind}
      data-commit-id={commitId}
      aria-current={isSelected || undefined}
      title={`${title} (${shortCommitId(commitId)})`}
      // The second click of two may have been meant for the button that loads more, which was there a moment ago.
      onClick={({ detail }) => detail < 2 && onPress(commitId)}
    >
      {content}
    </button>
  );
}

/** That the project is there. */
export function HeadLabel({ row: { labels } }: { readonly row: HistoryLaneRow }): ReactNode {
  // Without a current label this is false, which React renders as nothing.
  return labels.some(({ current }) => current) && <span className="cloud-ref current">{HEAD}</span>;
}

/** The branches and tags that are there. */
export function RefLabels({ row }: { readonly row: HistoryLaneRow }): ReactNode {
  // The label that labelCommits adds for a head without a current branch is itself named HEAD, and
  // HeadLabel shows it already, so it would appear twice.
  const labels = row.labels.filter(({ name }) => name !== HEAD);
  if (labels.length === 0) return null;
  return (
    <span className="cloud-refs">
      {labels.map(({ name, kind }) => (
        <bdi key={`${kind}:${name}`} className="cloud-ref" title={name}>
          {name}
        </bdi>
      ))}
    </span>
  );
}

/** The cloud counts no lines, so that those are only shown where there are some. */
function ChangeStats({ stats }: { readonly stats: HistoryChangeStats }): ReactNode {
  const { t } = useLocalization();
  // The tooltip splits the files by kind only if some were added or deleted. Five files that were
  // merely changed get none.
  const { files, addedFiles: added, deletedFiles: deleted, additions, deletions } = stats;
  return (
    <span
      className="cloud-commit-stats"
      title={added + deleted > 0 ? t('cloud.history.fileKinds', { added, deleted }) : undefined}
    >
      {t('cloud.history.fileCount', { count: files })}
      <LineCounts additions={additions} deletions={deletions} isCompact />
    </span>
  );
}

function Origin({ row: { author, createdAt } }: { readonly row: HistoryLaneRow }): ReactNode {
  const localization = useLocalization();
  // A missing date leaves out the dateTime attribute. Whenever the formatter gives an empty text,
  // the row says so instead of leaving a gap.
  return (
    <>
      <bdi className="cloud-commit-author" title={author}>
        {author}
      </bdi>
      <time dateTime={createdAt ?? undefined}>
        {formatCloudRelativeTime(createdAt ?? '', localization) ||
          localization.t('cloud.history.timeUnavailable')}
      </time>
    </>
  );
}

export function formatHistoryRowTitle(
  { message, kind }: Pick<HistoryLaneRow, 'message' | 'kind'>,
  t: MessageFormatter,
): string {
  // An empty message falls back as well, which ?? would not do. A branch without a last commit
  // message arrives here with one.
  return message || t(kind === 'commit' ? 'cloud.history.updateWorkspace' : 'cloud.history.headElsewhere');
}

/** As git shows it. */
export function shortCommitId(id: string): string {
  // For display only, as two ids may share these characters.
  return id.slice(0, 7);
}
