/*
 * Asks for confirmation before deleting, while EntryDialog runs onDelete and keeps the question
 * open with the error if that fails.
 */
import { Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DataNode } from '../core/data-node.ts';
import { EntryDialog } from './entry-dialog.tsx';

interface DeleteEntriesDialogProps {
  readonly nodes: readonly DataNode[];
  readonly onCancel: () => void;
  readonly onDelete: () => Promise<void>;
}

export function DeleteEntriesDialog({ nodes, onCancel, onDelete }: DeleteEntriesDialogProps): ReactNode {
  const { t } = useLocalization();
  // The list must hold at least one node, or this line throws. Only the first name goes into the
  // text, next to the count: three nodes give count 3 and the name of the first.
  const name = bidiIsolate(nodes[0]!.name);
  return (
    <EntryDialog
      title={t('workspace.node.delete')}
      icon={<Trash2 size={15} strokeWidth={1.75} />}
      submitLabel={t('workspace.node.delete')}
      busyLabel={t('workspace.node.deleting')}
      destructive
      onSubmit={onDelete}
      onClose={onCancel}
    >
      {() => t('workspace.node.deleteQuestion', { count: nodes.length, name })}
    </EntryDialog>
  );
}
