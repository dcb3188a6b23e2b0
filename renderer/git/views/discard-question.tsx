/*
 * Asks before changes are thrown away, with words that depend on how many files there are and how
 * many of them are new. Three texts are derived from the same counts: the question, the outcome
 * and the label of the button.
 */
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitSourceControlResource } from '#shared/git/workspace-git-status.ts';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';
import { splitPath } from '../resource-paths.ts';

interface DiscardQuestionProps {
  readonly resources: readonly Pick<GitSourceControlResource, 'path' | 'status'>[];
  /** There are so many that they are not all known. */
  readonly moreThan?: number | null;
  readonly onConfirm: () => void;
  readonly onCancel: () => void;
}

/** New files are deleted, which one may not expect. */
export function DiscardQuestion({
  resources,
  moreThan = null,
  onConfirm,
  onCancel,
}: DiscardQuestionProps): ReactNode {
  const { t } = useLocalization();
  const [first] = resources;
  const newFiles = resources.filter(({ status }) => status === 'untracked' || status === 'added').length;
  // Speaks of deleting when the whole known list is new. One untracked and one modified file give
  // 1 against 2, so the button says discard and the outcome counts 1 deleted file. With moreThan
  // set the list is incomplete, so this stays false.
  const isDeletion = moreThan === null && newFiles === resources.length;

  function ask(): string {
    if (moreThan !== null) return t('source-control.discard.moreThan', { count: moreThan });
    if (resources.length > 1 || !first) return t('source-control.discard.many', { count: resources.length });
    const name = bidiIsolate(splitPath(first.path).name);
    return t(isDeletion ? 'source-control.discard.deleteOne' : 'source-control.discard.one', { name });
  }
  function tellOutcome(): string {
    if (newFiles === 0) return t('source-control.discard.losesChanges');
    if (moreThan !== null) return t('source-control.discard.deletesSome');
    // At least one file is new by now, so a single file must be that one.
    if (resources.length === 1) return t('source-control.discard.deletesOne');
    return t('source-control.discard.deletesNew', { count: newFiles });
  }
  return (
    <ConfirmDialog
      question={ask()}
      detail={tellOutcome()}
      confirmLabel={t(isDeletion ? 'source-control.discard.delete' : 'source-control.action.discard')}
      destructive
      onConfirm={onConfirm}
      onCancel={onCancel}
    />
  );
}
