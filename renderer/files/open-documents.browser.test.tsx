/*
 * Renders the open documents with two folders and one document from the second, and looks at what
 * the viewer receives. The markdown viewer is replaced by a mock that draws nothing and records
 * its context, while the workbench state comes from the real functions.
 */
import { expect, test, vi } from 'vitest';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import type { DataPort } from '#ui/core/data-port.ts';
import { createWorkbenchWorkspace } from '#ui/core/workbench-workspace.ts';
import { EMPTY_EDITOR_WORKBENCH, openDocument } from '#ui/editor-area/panes/editor-workbench-state.ts';
import type { EditorWorkbench } from '#ui/editor-area/panes/use-editor-workbench.ts';
import type { DataWorkspaceState } from '#ui/explorer/workspace/data-workspace-props.ts';
import { render } from '#ui/fixtures/render.tsx';
import { EMPTY_MARKDOWN_WORKSPACE_ENVIRONMENT } from '#ui/viewers/markdown-workspace.ts';
import type { PresetViewerRenderContext } from '#ui/viewers/viewer-contract.ts';
import { OpenDocuments } from './open-documents.tsx';

/**
 * Mocks are moved above the imports, so the object their factory returns has to be hoisted too, or
 * it would not exist yet.
 */
const viewer = vi.hoisted(() => ({
  default: vi.fn<(context: PresetViewerRenderContext) => null>(() => null),
}));
vi.mock('#ui/viewers/markdown/editor/markdown-viewer.tsx', () => viewer);

test('a viewer is told of the folder that its document lies in', async () => {
  const workspaces = ['garden', 'kitchen'].map(
    (name) => ({ id: name, workspaceInstanceId: name, name, path: `/home/${name}` }) as Workspace,
  );
  // Only the second folder has a dialect. Taking the first folder by mistake would show in the id,
  // the root and the dialect.
  const { folders } = createWorkbenchWorkspace([
    workspaces[0]!,
    { ...workspaces[1]!, markdownDialect: 'dervalin-mdx' },
  ]);
  const rootUri = folders[1]!.uri;
  // The document is addressed by the folder's URI here, whereas the viewer is also told the
  // folder's path on disk.
  const hostPath = `${rootUri}/plan.md`;
  const dataPort: DataPort = {
    listChildren: async () => [],
    readFile: async (path) => ({ path, name: 'plan.md', type: 'markdown', content: 'Plan', version: '1' }),
  };
  const markdownEnvironment = EMPTY_MARKDOWN_WORKSPACE_ENVIRONMENT;
  const { group: state, layout: paneLayout } = openDocument(
    EMPTY_EDITOR_WORKBENCH,
    { rootUri, resourcePath: 'plan.md', hostPath },
    'plan.md',
  );
  // The casts leave out what this rendering does not need; a component that starts to use more of
  // these objects needs more here.
  render(
    <OpenDocuments
      folders={folders}
      editors={{ state, paneLayout } as EditorWorkbench}
      files={{ dataPort, viewerEnvironment: {}, markdownEnvironment } as DataWorkspaceState}
      fileDrop={{ dropIntent: null, dropFailed: false, over() {}, leave() {}, drop() {} }}
      onFocusPane={() => {}}
      emptySlot={null}
    />,
  );
  // The viewer is not there right after the first render, since the file is read asynchronously.
  await vi.waitFor(() => expect(viewer.default).toHaveBeenCalled());
  expect(viewer.default.mock.lastCall![0]).toMatchObject({
    workspaceId: 'kitchen',
    workspaceRoot: '/home/kitchen',
    document: { path: hostPath, markdownDialect: 'dervalin-mdx' },
    markdownEnvironment,
  });
});
