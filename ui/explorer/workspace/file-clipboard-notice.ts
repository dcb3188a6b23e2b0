/*
 * Turns what happened to copied, cut or pasted entries into one translated line for the user. A
 * notice is a union told apart by `code`, so each kind carries just the counts, names or failure
 * that its message needs. `describeFileClipboardNotice` picks the message key from the code, and
 * where the wording differs also from the mode, then fills in the values. Target names and failure
 * texts are isolated for text direction before they go into the sentence.
 */
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { FileFailure } from '#shared/coded-error.ts';

type TransferMode = 'copy' | 'move' | 'duplicate';

/** What the user is told about the clipboard of the explorer. */
export type FileClipboardNotice =
  | {
      readonly tone: 'info';
      readonly code: 'selected';
      readonly mode: 'copy' | 'cut';
      readonly count: number;
    }
  | {
      readonly tone: 'info';
      readonly code: 'in-progress';
      readonly mode: TransferMode;
      readonly count: number;
    }
  | {
      readonly tone: 'info';
      readonly code: 'completed';
      readonly mode: TransferMode;
      readonly count: number;
      /** The name of the folder that has the entries now. */
      readonly target: string;
    }
  | { readonly tone: 'error'; readonly code: 'invalid-target' }
  | {
      readonly tone: 'error';
      readonly code: 'partial';
      readonly mode: TransferMode;
      readonly completedCount: number;
      readonly failedCount: number;
      readonly detail: FileFailure;
    }
  | { readonly tone: 'error'; readonly code: 'failed'; readonly detail: FileFailure };

/**
 * These keys are written out because they do not end in the mode: 'copy' becomes 'copying'. The
 * keys for partial and completed do, and are built from it.
 */
const IN_PROGRESS = {
  copy: 'workspace.clipboard.copying',
  move: 'workspace.clipboard.moving',
  duplicate: 'workspace.clipboard.duplicating',
} as const;

export function describeFileClipboardNotice(
  notice: FileClipboardNotice | null,
  t: MessageFormatter,
): string | null {
  switch (notice?.code) {
    // A null notice arrives here, since `?.` makes its code undefined.
    case undefined:
      return null;
    case 'selected':
      return t(
        notice.mode === 'copy' ? 'workspace.clipboard.selectedCopy' : 'workspace.clipboard.selectedCut',
        { count: notice.count },
      );
    case 'invalid-target':
      return t('workspace.clipboard.invalidTarget');
    case 'in-progress':
      return t(IN_PROGRESS[notice.mode], { count: notice.count });
    case 'partial':
      // A new transfer mode needs a message of its own name here and under `completed`: 'move'
      // asks for 'workspace.clipboard.partial.move'.
      return t(`workspace.clipboard.partial.${notice.mode}`, {
        completed: notice.completedCount,
        failed: notice.failedCount,
        detail: bidiIsolate(explainFailure(notice.detail, t)),
      });
    case 'failed':
      return t('workspace.clipboard.failedDetail', { detail: bidiIsolate(explainFailure(notice.detail, t)) });
    case 'completed':
      return t(`workspace.clipboard.completed.${notice.mode}`, {
        count: notice.count,
        target: bidiIsolate(notice.target),
      });
  }
}
