import { useEffect, useRef, useState } from 'react';
import { isAtOrBelow } from '#shared/files/relative-paths.ts';
import { isDocumentDataNode, type DataNode } from '#ui/core/data-node.ts';
import { rebaseDataResourcePath } from '#ui/core/data-resource-path.ts';
import { subscribeResourceMoves } from '#ui/documents/moves/document-resource-operations.ts';
import type { EditorWorkbench } from '#ui/editor-area/panes/use-editor-workbench.ts';
import { useStableEventCallback } from '#ui/kit/hooks/use-stable-event-callback.ts';

/** The entry that is selected in the explorer: the active document, or a folder that was clicked since. */
export function useActiveEntry(editors: EditorWorkbench) {
  /** Undefined while the documents of the last time are still on their way. */
  const shownDocument = editors.hydrated ? editors.activePath : undefined;
  /** The folder, and the document that was active then. It counts only as long as that document is active. */
  const [chosen, setChosen] = useState<{ path: string; beside: typeof shownDocument } | null>(null);
  // Whoever has chosen a folder before the documents were back stays there.
  if (chosen && chosen.beside === undefined && shownDocument !== undefined) {
    setChosen({ ...chosen, beside: shownDocument });
  }
  const activePath = chosen && chosen.beside === shownDocument ? chosen.path : editors.activePath;
  /** Counts what somebody has chosen or searched for. */
  const lastChoice = useRef(0);
  /** Stable, because callers keep it while they work: another document may be active when they call it. */
  const open = useStableEventCallback((path: string | null, node: DataNode | null): void => {
    lastChoice.current += 1;
    if (isDocumentDataNode(node)) {
      setChosen(null);
      editors.openDocument(node);
    } else setChosen(path === null ? null : { path, beside: shownDocument });
  });
  const follow = useStableEventCallback((from: string, to: string): void => {
    editors.rebaseResource(from, to);
    const rebase = <Path extends string | null>(path: Path) => rebaseDataResourcePath(path, from, to);
    setChosen((known) => known && { path: rebase(known.path), beside: known.beside && rebase(known.beside) });
  });
  useEffect(() => subscribeResourceMoves(follow), [follow]);
  return {
    activePath,
    open,
    /** Opens what is found, unless something else has been chosen meanwhile. False when there is nothing. */
    async openFound(search: Promise<DataNode | null>): Promise<boolean> {
      lastChoice.current += 1;
      const choice = lastChoice.current;
      const node = await search;
      if (node && choice === lastChoice.current) open(node.path, node);
      return node !== null;
    },
    hasChosen: () => lastChoice.current > 0,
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
