import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitSourceControlResource } from '#shared/git/workspace-git-status.ts';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';
import { splitPath } from '../resource-paths.ts';

interface DiscardQuestionProps {
  readonly resources: readonly Pick<GitSourceControlResource, 'path' | 'status'>[];
  readonly onConfirm: () => void;
  readonly onCancel: () => void;
}

/** New files are deleted, which one may not expect. */
export function DiscardQuestion({ resources, onConfirm, onCancel }: DiscardQuestionProps): ReactNode {
  const { t } = useLocalization();
  const [first] = resources;
  const newFiles = resources.filter(({ status }) => status === 'untracked').length;
  const isDeletion = newFiles === resources.length;
  const question =
    resources.length === 1 && first
      ? t(isDeletion ? 'source-control.discard.deleteOne' : 'source-control.discard.one', {
          name: bidiIsolate(splitPath(first.path).name),
        })
      : t('source-control.discard.many', { count: resources.length });
  return (
    <ConfirmDialog
      question={question}
      detail={t(newFiles > 0 ? 'source-control.discard.deletesNew' : 'source-control.discard.losesChanges', {
        count: newFiles,
      })}
      confirmLabel={t(isDeletion ? 'source-control.discard.delete' : 'source-control.action.discard')}
      destructive
      onConfirm={onConfirm}
      onCancel={onCancel}
    />
  );
}
