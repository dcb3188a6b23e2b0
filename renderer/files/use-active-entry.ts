import { useEffect, useState } from 'react';
import { isAtOrBelow } from '#shared/files/relative-paths.ts';
import { isDocumentDataNode, type DataNode } from '#ui/core/data-node.ts';
import { rebaseDataResourcePath } from '#ui/core/data-resource-path.ts';
import { subscribeResourceMoves } from '#ui/documents/moves/document-resource-operations.ts';
import type { EditorWorkbench } from '#ui/editor-area/panes/use-editor-workbench.ts';
import { useStableEventCallback } from '#ui/kit/hooks/use-stable-event-callback.ts';

/** The entry that is selected in the explorer: the active document, or a folder that was clicked since. */
export function useActiveEntry(editors: EditorWorkbench) {
  /** The folder, and the document that was active then. It counts only as long as that document is active. */
  const [chosen, setChosen] = useState<{ path: string; beside: string | null } | null>(null);
  const activePath = chosen && chosen.beside === editors.activePath ? chosen.path : editors.activePath;
  /** Stable, because callers keep it while they work: another document may be active when they call it. */
  const open = useStableEventCallback((path: string | null, node: DataNode | null): void => {
    if (isDocumentDataNode(node)) {
      setChosen(null);
      editors.openDocument(node);
    } else setChosen(path === null ? null : { path, beside: editors.activePath });
  });
  const follow = useStableEventCallback((from: string, to: string): void => {
    editors.rebaseResource(from, to);
    const rebase = <Path extends string | null>(path: Path) => rebaseDataResourcePath(path, from, to);
    setChosen((known) => known && { path: rebase(known.path), beside: rebase(known.beside) });
  });
  useEffect(() => subscribeResourceMoves(follow), [follow]);
  return {
    activePath,
    open,
    focusPane(paneId: string): void {
      setChosen(null);
      editors.focusPane(paneId);
    },
    leave(deleted: string): void {
      editors.closeUnderResource(deleted);
      setChosen((known) => (known && isAtOrBelow(known.path, deleted) ? null : known));
    },
  };
}
