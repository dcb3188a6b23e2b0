/*
 * Shows commits below collapsible day headings in a virtual list. Commits, the current day and the
 * collapsed days go through groupCommitsByDate, and the resulting rows are drawn either as a
 * heading or as a commit button. Row heights are computed from CSS properties rather than
 * measured, so the styles and countListedRows have to agree with what is drawn. The selection
 * belongs to the parent, while the collapsed days are state of this component.
 */
import { ChevronDown, GitBranch } from 'lucide-react';
import { useMemo, useRef, useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitHistoryCommit } from '#shared/git/workspace-git-history.ts';
import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import { useCssPixelCustomProperty } from '#ui/appearance/css-pixel-custom-property.ts';
import { EmptyState } from '#ui/kit/controls/empty-state.tsx';
import { useToday } from '#ui/kit/hooks/use-today.ts';
import { VirtualSidebarList } from '#ui/kit/sidebar/virtual-sidebar-list.tsx';
import { GitLoadingState } from '../views/operation-button.tsx';
import { groupCommitsByDate, type HistoryRow } from './group-commits-by-date.ts';
import { countListedRows, LocalHistoryCommitRow } from './local-history-commit-row.tsx';
import './local-history.css';

interface LocalHistoryListProps {
  readonly commits: readonly GitHistoryCommit[];
  readonly selectedCommitId: string | null;
  readonly status: WorkspaceGitStatus | null;
  readonly loading: boolean;
  readonly onSelectCommit: (commitId: string) => void;
}

export function LocalHistoryList({
  commits,
  selectedCommitId,
  status,
  loading,
  onSelectCommit,
}: LocalHistoryListProps): ReactNode {
  const { t, formatDate, formatRelativeTime } = useLocalization();
  const frame = useRef<HTMLDivElement>(null);
  const dateSize = useCssPixelCustomProperty(frame, '--desktop-history-date-row-size', 30);
  const commitSize = useCssPixelCustomProperty(frame, '--desktop-history-commit-base-row-size', 44);
  const fileSize = useCssPixelCustomProperty(frame, '--desktop-history-file-row-size', 26);
  // Days are held by their date key, not by their label, so a day stays collapsed when "today"
  // turns into "yesterday".
  const [collapsedDays, setCollapsedDays] = useState<ReadonlySet<string>>(new Set());
  const today = useToday();
  // The current day is among the dependencies, so at midnight the rows are grouped again even if
  // the commits are the same. A selected commit inside a collapsed day has no row, and the active
  // index is then -1.
  const rows = useMemo(
    () =>
      groupCommitsByDate(
        commits,
        new Date(today),
        {
          unavailable: t('source-control.history.dateUnavailable'),
          formatDate: (date) => formatDate(date, { dateStyle: 'long' }),
          formatRelativeDay: (days) => formatRelativeTime(days, 'day', { numeric: 'auto' }),
        },
        collapsedDays,
      ),
    [commits, today, collapsedDays, t, formatDate, formatRelativeTime],
  );
  // A commit is as high as its base plus one file height for each listed line. With sizes of 44
  // and 26, a commit with five changes takes 44 + 4 * 26 = 148. The function changes only along
  // with the sizes.
  const sizeOf = useMemo(
    () =>
      (row: HistoryRow): number =>
        row.kind === 'date' ? dateSize : commitSize + countListedRows(row.commit) * fileSize,
    [dateSize, commitSize, fileSize],
  );

  // This return has to stay below the hooks, which React needs in the same order in each render.
  if (commits.length === 0) {
    // Loading is shown only while there are no commits. A later reading leaves the known ones in
    // place.
    if (loading) return <GitLoadingState label={t('source-control.status.readingHistory')} />;
    // Only a known total of zero is reported as an empty history. Without a status, or with
    // another total, nothing is claimed.
    return status?.totalCommits === 0 ? <EmptyHistoryState status={status} /> : null;
  }
  function toggle(dateKey: string): void {
    setCollapsedDays((known) => {
      // React compares state by identity, so a changed copy is needed; altering the known set
      // would not draw the list again.
      const next = new Set(known);
      // delete returns false if the day was not in the set, and then it is added.
      if (!next.delete(dateKey)) next.add(dateKey);
      return next;
    });
  }
  return (
    <div ref={frame} className="git-history-list">
      <VirtualSidebarList
        ariaLabel={t('source-control.history.ariaLabel')}
        items={rows}
        rowSize={sizeOf}
        getKey={({ key }) => key}
        activeIndex={rows.findIndex(({ key }) => key === selectedCommitId)}
        renderRow={(row) =>
          row.kind === 'commit' ? (
            <LocalHistoryCommitRow
              commit={row.commit}
              isSelected={row.key === selectedCommitId}
              onClick={() => onSelectCommit(row.key)}
            />
          ) : (
            <h3 className="git-history-day">
              <button type="button" aria-expanded={!row.collapsed} onClick={() => toggle(row.dateKey)}>
                <ChevronDown className="git-section-chevron" size={12} strokeWidth={1.75} aria-hidden />
                <time dateTime={row.dateTime ?? undefined}>{row.label}</time>
              </button>
            </h3>
          )
        }
      />
    </div>
  );
}

function EmptyHistoryState({ status }: { readonly status: WorkspaceGitStatus }): ReactNode {
  const { t } = useLocalization();
  // The isolation keeps the direction of a branch name from reordering the sentence around it.
  const branch = status.branch === null ? t('source-control.branch.initial') : bidiIsolate(status.branch);
  return (
    <EmptyState
      icon={<GitBranch size={22} strokeWidth={1.75} />}
      title={t('source-control.history.noCommits')}
      description={t('source-control.history.branchEmpty', { branch })}
    />
  );
}
