import { history, historyField } from '@codemirror/commands';
import { EditorState, type Extension } from '@codemirror/state';
import { DOCUMENT_HISTORY_POLICY } from './document-history-policy.ts';

interface StoredHistory {
  readonly done: readonly unknown[];
  readonly undone: readonly unknown[];
}

export const textHistory: Extension = history({ minDepth: DOCUMENT_HISTORY_POLICY.maxEntries });

/**
 * The steps nearest to the present that the policy has room for, undo before redo. `extension` is null when that is all
 * of them. Measuring writes the whole history out, so ask only when it may have grown too large.
 */
export function limitTextHistory(state: EditorState): {
  readonly bytes: number;
  readonly extension: Extension | null;
} {
  const { done, undone } = (state.toJSON({ history: historyField }) as { history: StoredHistory }).history;
  let entries = DOCUMENT_HISTORY_POLICY.maxEntries;
  let bytes = DOCUMENT_HISTORY_POLICY.maxBytes;
  const keepNewest = (events: readonly unknown[]): readonly unknown[] => {
    let oldest = events.length;
    while (oldest > 0 && entries > 0) {
      const size = 2 * JSON.stringify(events[oldest - 1]).length;
      if (size > bytes) break;
      bytes -= size;
      entries -= 1;
      oldest -= 1;
    }
    return events.slice(oldest);
  };
  const kept = { done: keepNewest(done), undone: keepNewest(undone) };
  const isAll = kept.done.length === done.length && kept.undone.length === undone.length;
  return {
    bytes: DOCUMENT_HISTORY_POLICY.maxBytes - bytes,
    extension: isAll ? null : restoreHistory(kept),
  };
}

function restoreHistory(stored: StoredHistory): Extension {
  const selection = { main: 0, ranges: [{ anchor: 0, head: 0 }] };
  const restored = EditorState.fromJSON(
    { doc: '', selection, history: stored },
    { extensions: textHistory },
    { history: historyField },
  );
  return [textHistory, historyField.init(() => restored.field(historyField))];
}
