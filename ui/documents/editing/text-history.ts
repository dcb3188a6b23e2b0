import { history, historyField } from '@codemirror/commands';
import { EditorState, type Extension } from '@codemirror/state';
import { DOCUMENT_HISTORY_POLICY } from './document-history-policy.ts';

interface StoredHistory {
  readonly done: readonly unknown[];
  readonly undone: readonly unknown[];
}

export const textHistory: Extension = history({ minDepth: DOCUMENT_HISTORY_POLICY.maxEntries });

/** Enough for some hours of typing: only what was taken out of a text is kept in words. */
const MAX_BYTES_WITHOUT_TEXT = 32 * 1024;

/**
 * The steps nearest to the present that the policy has room for. `extension` is null when that is all of them. Measuring
 * writes the whole history out, so ask only when it may have grown too large.
 */
export function limitTextHistory(state: EditorState): {
  readonly bytes: number;
  readonly extension: Extension | null;
} {
  const { kept, bytes, isAll } = readNewestSteps(state, DOCUMENT_HISTORY_POLICY.maxBytes);
  return { bytes, extension: isAll ? null : restoreHistory(kept) };
}

/** For a text that is no longer in memory. The steps fit only the very same text. */
export function storeTextHistory(state: EditorState): string {
  return JSON.stringify(readNewestSteps(state, MAX_BYTES_WITHOUT_TEXT).kept);
}

export function restoreTextHistory(stored: string): Extension {
  return restoreHistory(JSON.parse(stored) as StoredHistory);
}

/** Undo comes before redo. */
function readNewestSteps(state: EditorState, maxBytes: number) {
  const { done, undone } = (state.toJSON({ history: historyField }) as { history: StoredHistory }).history;
  let entries = DOCUMENT_HISTORY_POLICY.maxEntries;
  let bytes = maxBytes;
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
  return { kept, bytes: maxBytes - bytes, isAll };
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
