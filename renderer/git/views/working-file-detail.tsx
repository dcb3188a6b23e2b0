/*
 * Shows the diff of one selected file and the buttons that act on it. The view settles on one
 * state in a fixed order: loading, failure, nothing to show, then the files of the diff. The
 * buttons are a separate component that gets the same kind of selection, and both ask one shared
 * test whether the file may be opened, so the two can't disagree. Neither component keeps state of
 * its own; what the user does goes out through callbacks.
 */
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitSelectionDiff } from '#shared/git/git-bridge.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { SidebarEmptyState } from '#ui/kit/sidebar/sidebar.tsx';
import { formatGitPreviewError } from '../describe-git-failure.ts';
import { FileDiffView } from '../diff/file-diff-view.tsx';
import type { RevisionReader } from '../redline/read-revisions.ts';
import type { WorkingFileSelection } from '../selected-change.ts';
import { GitLoadingState } from './operation-button.tsx';

interface WorkingFileDetailViewProps {
  readonly selection: WorkingFileSelection;
  readonly diff: GitSelectionDiff | null;
  readonly loading: boolean;
  readonly error: string | null;
  readonly onRetry: () => void;
  readonly readRevisions: RevisionReader;
  readonly onOpenFile: (path: string) => void;
}

/** What has changed in the selected file. */
export function WorkingFileDetailView({
  selection,
  diff,
  loading,
  error,
  onRetry,
  readRevisions,
  onOpenFile,
}: WorkingFileDetailViewProps): ReactNode {
  const { t } = useLocalization();
  const { path, origin } = selection;
  // Comes first, so while a retry is loading, an error or diff still passed in from before isn't
  // shown.
  if (loading) {
    return <GitLoadingState label={t('source-control.status.loadingDiffFor', { path: bidiIsolate(path) })} />;
  }
  if (error !== null) {
    return (
      <SidebarEmptyState layout="vertical" tone="danger" role="alert" dir="auto">
        {origin ? formatGitPreviewError(error, t) : explainFailure(error, t)}
        <Button onClick={onRetry}>{t('source-control.diff.retry')}</Button>
      </SidebarEmptyState>
    );
  }
  // A diff that is null and one that lists no files end in the same text.
  if (!diff || diff.files.length === 0) {
    return <SidebarEmptyState>{t('source-control.diff.noText')}</SidebarEmptyState>;
  }
  // The key joins the status with both paths, so a renamed file and another one at its old path
  // stay apart. Whether a file can be opened depends on the selection, not on the file drawn: all
  // entries get the handler or none does.
  return diff.files.map((file) => (
    <FileDiffView
      key={`${file.status}:${file.oldPath}:${file.path}`}
      file={file}
      readRevisions={readRevisions}
      onOpenFile={canOpen(selection) ? onOpenFile : undefined}
    />
  ));
}

function canOpen({ origin, status, submodule }: WorkingFileSelection): boolean {
  return !origin && status !== 'deleted' && !submodule;
}

interface WorkingFileActionsProps {
  /**
   * When false, a staged file is treated like an unstaged one: it gets no stage or unstage button,
   * but can be discarded. Only a conflict still shows the stage button, labelled as marking it
   * resolved.
   */
  readonly knowsStaging: boolean;
  readonly selection: WorkingFileSelection;
  readonly disabled: boolean;
  readonly onStage: () => void;
  readonly onUnstage: () => void;
  readonly onDiscard: () => void;
  readonly onOpenFile: (path: string) => void;
}

/** Nothing can be done with a file that is only a preview. */
export function WorkingFileActions({
  knowsStaging,
  selection,
  disabled,
  onStage,
  onUnstage,
  onDiscard,
  onOpenFile,
}: WorkingFileActionsProps): ReactNode {
  const { t } = useLocalization();
  const { origin, staged, status, path, submodule } = selection;
  if (origin) return null;
  // Spread into each button. The one that opens the file sets `disabled` again after the spread,
  // so it stays usable while the others are blocked; the order of those attributes matters.
  const look = { isCompact: true, disabled };
  return (
    <>
      {canOpen(selection) && (
        <Button {...look} disabled={false} tone="quiet" onClick={() => onOpenFile(path)}>
          {t('source-control.action.openFile')}
        </Button>
      )}
      {staged && knowsStaging ? (
        <Button {...look} onClick={onUnstage}>
          {t('source-control.action.unstage')}
        </Button>
      ) : (
        <>
          {status !== 'conflict' && !submodule && (
            <Button {...look} tone="danger" onClick={onDiscard}>
              {t('source-control.action.discard')}
            </Button>
          )}
          {(status === 'conflict' || knowsStaging) && (
            <Button {...look} onClick={onStage}>
              {t(
                status === 'conflict' ? 'source-control.action.markResolved' : 'source-control.action.stage',
              )}
            </Button>
          )}
        </>
      )}
    </>
  );
}
