/*
 * Sets up the editors of a window over its folders, telling them how a path maps to a folder and a
 * place inside it, and closes what belongs to folders that have gone.
 */
import { useCallback, useEffect } from 'react';
import type { WorkbenchWorkspace } from '#ui/core/workbench-workspace.ts';
import type { ResolveEditorResource } from '#ui/editor-area/panes/editor-workbench-state.ts';
import { useEditorWorkbench, type EditorWorkbench } from '#ui/editor-area/panes/use-editor-workbench.ts';
import { resolveWorkspaceResource } from './workbench-data-port.ts';

/** The open documents of the window. */
export function useWorkspaceEditors(
  workspace: WorkbenchWorkspace,
  resolveResource: ResolveEditorResource,
): EditorWorkbench {
  const { id, folders } = workspace;
  const toResourceReference = useCallback(
    (path: string) => {
      const { folder, providerPath, resourceUri } = resolveWorkspaceResource(workspace, path);
      return { rootUri: folder.uri, resourcePath: providerPath ?? '', hostPath: resourceUri };
    },
    [workspace],
  );
  // There must be at least one folder, as nothing checks for an empty list.
  const [first] = folders;
  const editors = useEditorWorkbench(
    first!.workspace,
    resolveResource,
    first!.uri,
    toResourceReference,
    folders.length > 1 ? id : null,
  );

  // Closes the editors of a removed folder. Their documents have been saved before.
  const { state, closeUnderResource } = editors;
  useEffect(() => {
    // Editors without a root are left out, and the set makes a root with several editors count
    // once.
    const roots = new Set(state.editors.flatMap(({ rootUri }) => rootUri ?? []));
    for (const rootUri of roots) {
      if (!folders.some(({ uri }) => uri === rootUri)) closeUnderResource(rootUri);
    }
  }, [folders, state, closeUnderResource]);
  return editors;
}
