/*
 * Draws a commit in the history list as one button, with its message, its line totals and at most
 * a few of its files. The list needs the height of a row before it is rendered, so countListedRows
 * predicts how many file lines the row will draw. The two must agree, and share one limit for
 * that. The line totals also serve the detail of a commit.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitCommitChange, GitHistoryCommit } from '#shared/git/workspace-git-history.ts';
import { useAppearance } from '#ui/appearance/appearance-root-provider.tsx';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { FileGlyphIcon } from '#ui/kit/file-icons/file-icons.tsx';
import { LineCounts } from '../diff/line-counts.tsx';
import { describeResourcePath, splitPath } from '../resource-paths.ts';

/**
 * Both the predicted height and the drawn files depend on this limit.
 */
const MAX_LISTED_FILES = 3;

/** The heights of the rows are known before they are drawn. */
export function countListedRows({ changes }: GitHistoryCommit): number {
  // The last term is the line that counts the remaining files. Three changes give 3 rows, while
  // five give 3 + 1 = 4. If the component draws more or fewer lines than this, rows overlap or
  // leave gaps.
  return Math.min(changes.length, MAX_LISTED_FILES) + (changes.length > MAX_LISTED_FILES ? 1 : 0);
}

/**
 * Counts that are null or missing add nothing, so a file without line counts does not spoil the
 * total. An empty list gives zero for both.
 */
export function sumLines(changes: readonly Pick<GitCommitChange, 'additions' | 'deletions'>[]) {
  return {
    additions: changes.reduce((sum, change) => sum + (change.additions ?? 0), 0),
    deletions: changes.reduce((sum, change) => sum + (change.deletions ?? 0), 0),
  };
}

interface LocalHistoryCommitRowProps {
  readonly commit: GitHistoryCommit;
  readonly isSelected: boolean;
  readonly onClick: () => void;
}

/** A commit with its message and its first files. */
export function LocalHistoryCommitRow({
  commit,
  isSelected,
  onClick,
}: LocalHistoryCommitRowProps): ReactNode {
  const { t } = useLocalization();
  const { message, changes } = commit;
  return (
    <button
      type="button"
      className={joinClassNames('git-history-commit', isSelected && 'active')}
      title={message}
      onClick={onClick}
    >
      <span className="git-history-message">
        <bdi>{message || t('source-control.commit.noMessage')}</bdi>
        <LineCounts {...sumLines(changes)} isCompact />
      </span>
      {changes.slice(0, MAX_LISTED_FILES).map((change) => (
        <HistoryChangeRow key={`${change.status}:${change.oldPath}:${change.path}`} change={change} />
      ))}
      {changes.length > MAX_LISTED_FILES && (
        <span className="git-history-file">
          +{t('source-control.commit.files', { count: changes.length - MAX_LISTED_FILES })}
        </span>
      )}
    </button>
  );
}

/**
 * A status that is not listed here gives undefined, which React draws as nothing.
 */
const MARKERS: Partial<Record<GitCommitChange['status'], string>> = { added: '+', deleted: '−' };

function HistoryChangeRow({ change }: { readonly change: GitCommitChange }): ReactNode {
  const { t } = useLocalization();
  const { fileIconTheme } = useAppearance();
  const { path, oldPath, status } = change;
  // Only a rename needs its old path in the text. The icon is still chosen by the new name.
  const shown = status === 'renamed' ? describeResourcePath({ path, oldPath }) : path;
  return (
    <span
      className="git-history-file"
      data-status={status}
      title={`${t(`source-control.diff.change.${status}`)}: ${shown}`}
    >
      <FileGlyphIcon name={splitPath(path).name} size={14} theme={fileIconTheme} />
      {MARKERS[status]}
      <bdi>{shown}</bdi>
    </span>
  );
}
