/*
 * Asks for confirmation before the entries of a draft are deleted, and shows the progress and the
 * error that the draft carries. It keeps no state itself: the owner of the draft does the work in
 * `onDelete` and passes the changed draft back in.
 */
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { ConfirmDialog } from '../../kit/overlays/confirm-dialog.tsx';
import { describeEntryNameError } from '../workspace/entry-names.ts';
import type { NodeActionDraft } from './use-entry-draft.ts';

interface DeleteEntriesDialogProps {
  readonly draft: NodeActionDraft;
  readonly onCancel: () => void;
  readonly onDelete: () => void;
}

export function DeleteEntriesDialog({ draft, onCancel, onDelete }: DeleteEntriesDialogProps): ReactNode {
  const { t } = useLocalization();
  // `nodes` must hold at least one entry, because the question reads the name of the first.
  const { nodes, operation, error } = draft;
  const isBusy = operation === 'delete';
  return (
    <ConfirmDialog
      question={t('workspace.node.deleteQuestion', {
        count: nodes.length,
        name: bidiIsolate(nodes[0]!.name),
      })}
      detail={t('workspace.node.deleteIsFinal')}
      confirmLabel={t(isBusy ? 'workspace.node.deleting' : 'workspace.node.delete')}
      destructive
      busy={isBusy}
      error={error === null ? null : describeEntryNameError(error, t)}
      onConfirm={onDelete}
      onCancel={onCancel}
    />
  );
}
