/*
 * Shows a single cloud commit: its id, labels, title, author, age and parents, and below them the
 * files it has changed. The facts come from `commit`, while the title and labels come from `row`,
 * the same commit as laid out for the list. File rows carry only a path and a kind of change, so
 * they are drawn as metadata without any lines.
 */
import { ExternalLink } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { VirtualSidebarList } from '#ui/kit/sidebar/virtual-sidebar-list.tsx';
import { FileDiffView } from '../../git/diff/file-diff-view.tsx';
import { describeUnreadChange } from '../../git/diff/unread-change.ts';
import { formatCloudRelativeTime } from '../answers/cloud-texts.ts';
import './cloud-commit-detail.css';
import type { CloudHistoryCommit } from './cloud-history-page.ts';
import { formatHistoryRowTitle, HeadLabel, RefLabels, shortCommitId } from './commit-row.tsx';
import type { HistoryLaneRow } from './history-row.ts';

/**
 * Given to the list as the size of each file row, so a change to how a row is drawn may need a
 * change here.
 */
const FILE_HEIGHT = 34;

interface CloudCommitDetailProps {
  readonly commit: CloudHistoryCommit;
  /**
   * Must belong to `commit`; nothing here compares the two ids.
   */
  readonly row: HistoryLaneRow;
  /** Its page in the browser also shows the lines. */
  readonly onOpenChanges: () => void;
}

/** A commit, and the files that it has changed. */
export function CloudCommitDetail({ commit, row, onOpenChanges }: CloudCommitDetailProps): ReactNode {
  // Kept whole as well, because the relative time is formatted with the entire object.
  const localization = useLocalization();
  const { t, formatDate } = localization;
  const { commit_id: id, created_at: createdAt, parent_ids: parents, changes } = commit;
  // A missing date becomes an empty text, which gives an invalid `Date` just as unreadable text
  // does. `isDated` must be asked before `toISOString`, which throws on such a date.
  const date = new Date(createdAt ?? '');
  const isDated = !Number.isNaN(date.getTime());
  // The list is keyed by the commit id, so another commit gets a new list instead of the old one's
  // state. The index within each file's key keeps keys apart even if a path comes twice with the
  // same status. Line counts are null, not 0, since they aren't known.
  return (
    <section className="cloud-commit-detail" aria-label={shortCommitId(id)}>
      <header>
        <code dir="ltr" title={id}>
          {shortCommitId(id)}
        </code>
        <HeadLabel row={row} />
        <Button
          isCompact
          leadingIcon={<ExternalLink size={13} strokeWidth={1.75} aria-hidden />}
          onClick={onOpenChanges}
        >
          {t('cloud.history.viewCodeChanges')}
        </Button>
      </header>
      <div className="cloud-commit-refs" data-mv-scrollbar="content">
        <RefLabels row={row} />
      </div>
      <h3 dir="auto" data-mv-scrollbar="content">
        {formatHistoryRowTitle(row, t)}
      </h3>
      <p className="cloud-commit-origin">
        <bdi>{commit.who || t('cloud.history.unknownAuthor')}</bdi>
        {isDated ? (
          <time dateTime={date.toISOString()} title={formatDate(date, FULL_DATE)}>
            {formatCloudRelativeTime(date.getTime(), localization)}
          </time>
        ) : (
          <span>{t('cloud.history.timeUnavailable')}</span>
        )}
        <span>{t('source-control.commit.parentCount', { count: parents.length })}</span>
      </p>
      <p className="cloud-commit-count">
        {changes.length > 0
          ? t('cloud.history.fileChangeCount', { count: changes.length })
          : t('cloud.history.noPathChanges')}
      </p>
      {changes.length > 0 && (
        <VirtualSidebarList
          key={id}
          ariaLabel={t('cloud.history.filesChangedAria')}
          items={changes}
          rowSize={FILE_HEIGHT}
          getKey={({ path, status }, index) => `${path}:${status}:${index}`}
          renderRow={(change) => (
            <FileDiffView
              contentMode="metadata"
              file={describeUnreadChange({ ...change, oldPath: null, additions: null, deletions: null })}
            />
          )}
        />
      )}
    </section>
  );
}

/**
 * May stand below the component, which reads it only when it renders, after the module has run.
 */
const FULL_DATE = {
  year: 'numeric',
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
} as const;
