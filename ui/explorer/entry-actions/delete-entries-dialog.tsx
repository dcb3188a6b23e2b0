import { Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { EntryDialog } from './entry-dialog.tsx';
import type { NodeActionDraft } from './use-entry-draft.ts';

interface DeleteEntriesDialogProps {
  readonly draft: NodeActionDraft;
  readonly onCancel: () => void;
  readonly onDelete: () => void;
}

export function DeleteEntriesDialog({ draft, onCancel, onDelete }: DeleteEntriesDialogProps): ReactNode {
  const { t } = useLocalization();
  const { nodes, operation, error } = draft;
  const name = bidiIsolate(nodes[0]!.name);
  return (
    <EntryDialog
      title={t('workspace.node.delete')}
      icon={<Trash2 size={15} strokeWidth={1.75} />}
      submitLabel={t('workspace.node.delete')}
      busyLabel={t('workspace.node.deleting')}
      isBusy={operation === 'delete'}
      error={error}
      destructive
      onSubmit={onDelete}
      onCancel={onCancel}
    >
      {t('workspace.node.deleteQuestion', { count: nodes.length, name })}
    </EntryDialog>
  );
}
