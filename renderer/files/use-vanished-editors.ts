import { useCallback, useEffect } from 'react';
import { changesResource, type WorkspaceContentChange } from '#ui/core/workspace-content-change.ts';
import { getOpenDocuments } from '#ui/documents/open-documents.ts';
import type { EditorInput } from '#ui/editor-area/panes/editor-group.ts';
import { getEditorPanes } from '#ui/editor-area/panes/editor-pane-layout.ts';
import type { ResolveEditorResource } from '#ui/editor-area/panes/editor-workbench-state.ts';
import type { EditorWorkbench } from '#ui/editor-area/panes/use-editor-workbench.ts';
import { useStableEventCallback } from '#ui/kit/hooks/use-stable-event-callback.ts';

/**
 * Closes editors that no pane shows and whose files others have deleted: the window would come back to them. The
 * returned function takes what has changed; `moved` completes when the editors have followed what was only moved.
 */
export function useVanishedEditors(
  { state, paneLayout, close }: EditorWorkbench,
  resolveResource: ResolveEditorResource,
): (change: WorkspaceContentChange, moved: Promise<unknown>) => Promise<void> {
  const findOutOfSight = useStableEventCallback((): readonly EditorInput[] => {
    const panes = getEditorPanes(paneLayout);
    return state.editors.filter(({ id }) => !panes.some(({ editorId }) => editorId === id));
  });

  // One that was shown when its file vanished goes as soon as another takes its place.
  useEffect(() => {
    for (const { id, resource } of findOutOfSight()) {
      const document = getOpenDocuments().find(({ path }) => path === resource);
      if (document?.input.getSnapshot().isGone) close(id);
    }
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- looks whenever other editors are shown
  }, [paneLayout, state, findOutOfSight, close]);

  return useCallback(
    async (change, moved) => {
      await moved;
      const changed = findOutOfSight().filter(({ resource }) => changesResource(change, resource));
      const gone = await Promise.all(
        changed.map(({ resource }) =>
          resolveResource(resource).then(
            (node) => node === null,
            () => false, // the drive may only be away for a while
          ),
        ),
      );
      const outOfSight = findOutOfSight();
      for (const [index, { id }] of changed.entries()) {
        if (gone[index] && outOfSight.some((editor) => editor.id === id)) close(id);
      }
    },
    [findOutOfSight, resolveResource, close],
  );
}
