import type { EditorSourceSnapshotPort } from '../documents/editor-source.ts';

let lastRevision = 0;

/** A text that nobody edits, for views that only show it. */
export function createTextPort(text: string): EditorSourceSnapshotPort {
  const take = (content: string) => {
    lastRevision += 1;
    return { content, revision: `shown-text:${lastRevision}` };
  };
  let snapshot = take(text);
  return {
    readSnapshot: () => snapshot,
    replaceContent: (content) => (snapshot = take(content)),
  };
}
