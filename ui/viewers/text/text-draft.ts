import type { EditorSourceSnapshotPort } from '../../documents/models/editor-source.ts';

/** Holds the text of a document for views that have no model of their own. */
export function createTextDraft(documentId: string, text: string): EditorSourceSnapshotPort {
  let changes = 0;
  const take = (content: string) => ({ content, revision: `draft:${documentId}:${changes}` });
  let snapshot = take(text);
  return {
    readSnapshot: () => snapshot,
    replaceContent(content) {
      changes += 1;
      snapshot = take(content);
      return snapshot;
    },
  };
}
