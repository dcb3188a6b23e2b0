/*
 * Draws one commit: a summary with message, author, date and line counts, then its files. The
 * files come from the loaded detail if it has any, else from the changes that the commit itself
 * carries, which are shown as metadata without a diff. Loading and failure are passed in by the
 * parent, and each adds its own note below the summary. Only the copied state of the commit id is
 * kept here.
 */
import { Check, Copy } from 'lucide-react';
import type { ReactNode } from 'react';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitCommitDetail, GitHistoryCommit } from '#shared/git/workspace-git-history.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { StatusBadge } from '#ui/kit/controls/status-badge.tsx';
import { useCopying } from '#ui/kit/hooks/use-copying.ts';
import { FileDiffView } from '../diff/file-diff-view.tsx';
import { LineCounts } from '../diff/line-counts.tsx';
import { describeUnreadChange } from '../diff/unread-change.ts';
import { GitLoadingState } from '../views/operation-button.tsx';
import { sumLines } from './local-history-commit-row.tsx';

interface LocalCommitDetailProps {
  readonly commit: GitHistoryCommit;
  /**
   * Null is allowed at any time; the summary then rests on the commit alone.
   */
  readonly detail: GitCommitDetail | null;
  readonly loading: boolean;
  readonly error: string | null;
  /** The project is at this commit. */
  readonly isHead: boolean;
}

/** The first commit of a large project can have many thousands. */
const MAX_SHOWN_FILES = 500;

/** A commit, and what it has changed in each file. */
export function LocalCommitDetail({
  commit,
  detail,
  loading,
  error,
  isHead,
}: LocalCommitDetailProps): ReactNode {
  const { t, formatDate } = useLocalization();
  const files = detail?.files ?? [];
  // The summary counts all files, not just the drawn ones, and can do so from the commit's changes
  // while the detail is still loading.
  const counted = files.length > 0 ? files : commit.changes;
  // While loading without files, nothing is listed, so that no metadata entries appear just to be
  // replaced by diffs. Once loading has ended without files, after a failure for example, the
  // commit's changes are listed instead.
  const listed = files.length > 0 || loading ? files : commit.changes.map(describeUnreadChange);
  // A missing or unreadable date becomes an invalid Date, and the time element is left out.
  // Formatting an invalid date would throw in Intl.
  const date = new Date(commit.created_at ?? '');
  return (
    <>
      <header className="git-commit-summary">
        <h3>
          <bdi>{commit.message || t('source-control.commit.noMessage')}</bdi>
          {isHead && <StatusBadge>HEAD</StatusBadge>}
        </h3>
        <p>
          <bdi>{commit.author_name}</bdi>
          {!Number.isNaN(date.getTime()) && (
            <time dateTime={commit.created_at ?? undefined}>
              {formatDate(date, { dateStyle: 'medium', timeStyle: 'short' })}
            </time>
          )}
        </p>
        <p>
          <CommitId id={commit.commit_id} />
          <span>{t('source-control.commit.filesChanged', { count: counted.length })}</span>
          <LineCounts {...sumLines(counted)} />
        </p>
        {detail?.body && <pre dir="auto">{detail.body}</pre>}
      </header>
      {loading && <GitLoadingState label={t('source-control.status.loadingDiff')} />}
      {error !== null && (
        <p className="git-note danger" role="alert" dir="auto">
          {explainFailure(error, t)}
        </p>
      )}
      {listed.slice(0, MAX_SHOWN_FILES).map((file) => (
        <FileDiffView
          key={`${file.status}:${file.oldPath}:${file.path}`}
          file={file}
          contentMode={files.length > 0 ? 'diff' : 'metadata'}
        />
      ))}
      {listed.length > MAX_SHOWN_FILES && (
        <p className="git-note">
          +{t('source-control.commit.files', { count: listed.length - MAX_SHOWN_FILES })}
        </p>
      )}
      {!loading && error === null && counted.length === 0 && (
        <p className="git-note">{t('source-control.commit.noFileChanges')}</p>
      )}
    </>
  );
}

/**
 * Shows the first seven characters of the id but copies the whole of it, as a short id can become
 * ambiguous.
 */
function CommitId({ id }: { readonly id: string }): ReactNode {
  const { t } = useLocalization();
  const { isCopied, copy } = useCopying();
  // The label and the icon follow the same flag, so the tooltip confirms the copy along with the
  // check mark.
  const label = t(isCopied ? 'source-control.commit.idCopied' : 'source-control.commit.copyId');
  const Icon = isCopied ? Check : Copy;
  return (
    <Button tone="quiet" isCompact className="git-commit-id" title={label} onClick={() => copy(id)}>
      <code dir="ltr">{id.slice(0, 7)}</code>
      <Icon size={13} strokeWidth={1.75} aria-hidden />
    </Button>
  );
}
