/*
 * Gathers what is reported as changed into one React state value: each note is appended to what is
 * already known, and the component renders again with the result.
 */
import { useState } from 'react';
import type { ResourceUri } from '#ui/core/resource-uri.ts';
import {
  appendWorkspaceContentChange,
  createWorkspaceContentChange,
  type WorkspaceContentChange,
} from '#ui/core/workspace-content-change.ts';

type NoteChange = (rootUri?: ResourceUri, paths?: readonly string[] | null) => void;

/** What has changed in the files of the window, and a function that adds to it. */
export function useWorkspaceChanges(): readonly [WorkspaceContentChange | null, NoteChange] {
  const [changes, setChanges] = useState<WorkspaceContentChange | null>(null);
  // Kept in state without a setter, so callers get the same function on each render.
  const [noteChange] = useState(
    (): NoteChange =>
      (rootUri, paths = null) =>
        setChanges((known) => {
          // Counted inside the updater, which sees earlier notes of the same batch; from null it
          // starts at 1.
          const sequence = (known?.sequence ?? 0) + 1;
          const change = createWorkspaceContentChange({ sequence, rootUri: rootUri ?? null, paths });
          return appendWorkspaceContentChange(known, change);
        }),
  );
  return [changes, noteChange];
}
