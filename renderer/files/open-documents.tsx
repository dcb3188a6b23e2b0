/*
 * Connects the state of the editor panes with the documents shown in them. The split view asks for
 * the content of each pane through renderDocument, which finds the document's folder and hands
 * over to EditorPaneDocument. That one adds what belongs to a single document: unseen edits, agent
 * presence and viewer packs. Documents are memoized with a comparison of their own, so the objects
 * passed down must keep their identity between renders for it to help.
 */
import { memo, useEffect, useMemo, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { AgentFilePresenceBadge } from '../agent-activity/agent-file-presence-badge.tsx';
import { InlineLoading } from '#ui/kit/controls/loading-indicator.tsx';
import { getDataResourceName } from '#ui/core/data-resource-path.ts';
import { getWorkspaceResourcePath } from '#ui/core/resource-uri.ts';
import type { WorkspaceFolder } from '#ui/core/workbench-workspace.ts';
import type { DataWorkspaceState } from '#ui/explorer/workspace/data-workspace-props.ts';
import { FilePreview, type FilePreviewProps } from '#ui/editor-area/document-view/file-preview.tsx';
import { EditorPaneMenuContributionProvider } from '#ui/viewers/pane-menu/editor-pane-menu-contribution.tsx';
import { onUnsavedDocument, saveTextsOfEarlierPage } from '#ui/documents/moves/unsaved-documents.ts';
import type { EditorInput } from '#ui/editor-area/panes/editor-group.ts';
import type { EditorPaneReports } from '#ui/editor-area/panes/editor-pane-container.tsx';
import type { EditorPaneFileDrop } from '#ui/editor-area/panes/editor-pane.tsx';
import { EditorSplitView } from '#ui/editor-area/panes/editor-split-view.tsx';
import type { EditorWorkbench } from '#ui/editor-area/panes/use-editor-workbench.ts';
import { EditorFindContributionProvider } from '#ui/viewers/find/editor-find-context.tsx';
import { getEditorProviderPolicy } from '#ui/viewers/viewer-registry.ts';
import { useUnseenAiEditFile } from '../edit-review/use-latest-ai-edit-request.ts';
import { agentFilePresenceStore } from '../agent-activity/agent-file-presence-store.ts';
import { useViewerPackAdapter } from '../plug-ins/viewer-pack-adapter.tsx';
import { createDocumentNode } from '#ui/core/document-node.ts';
import { useExternalOpening } from './use-external-opening.ts';

interface OpenDocumentsProps {
  readonly folders: readonly WorkspaceFolder[];
  readonly editors: EditorWorkbench;
  readonly files: DataWorkspaceState;
  readonly fileDrop: EditorPaneFileDrop;
  /**
   * Called by the split view with the id of the pane concerned; what follows from the focus is up
   * to the caller.
   */
  readonly onFocusPane: (paneId: string) => void;
  /** Takes the place of what a pane says while it has no document. */
  readonly emptySlot: ReactNode;
}

/** The documents of the window, side by side. */
export function OpenDocuments({
  folders,
  editors,
  files,
  fileDrop,
  onFocusPane,
  emptySlot,
}: OpenDocumentsProps): ReactNode {
  const { dataPort, viewerEnvironment, markdownEnvironment } = files;
  const { openDocument } = editors;
  const { t } = useLocalization();
  const external = useExternalOpening(dataPort);
  // The comparison of the documents looks at this object's identity. Built anew at each render, it
  // would make all of them render again.
  const environment = useMemo(
    () => ({ ...viewerEnvironment, openExternalFile: external.open }),
    [viewerEnvironment, external.open],
  );
  // Opens a document when it is reported as unsaved, so that its text has an editor. The function
  // returned by the subscription serves as the cleanup.
  useEffect(
    () =>
      onUnsavedDocument((resource) =>
        openDocument(createDocumentNode(resource, getDataResourceName(resource))),
      ),
    [openDocument],
  );
  // Runs again when the data port changes, because the texts are saved through it.
  useEffect(() => saveTextsOfEarlierPage(dataPort), [dataPort]);
  const renderDocument = (editor: EditorInput, reports: EditorPaneReports): ReactNode => {
    // Compares URIs, since an editor knows its folder by rootUri and not by the workspace's id.
    const folder = folders.find(({ uri }) => uri === editor.rootUri);
    if (!folder) return null; // it has just been removed, and its editors follow
    return (
      <EditorPaneDocument
        editor={editor}
        reports={reports}
        workspace={folder.workspace}
        dataPort={dataPort}
        environment={environment}
        markdownEnvironment={markdownEnvironment}
      />
    );
  };
  // Adds the second pane beside the given one, then moves the focus to the explorer so that the
  // next document can be chosen there.
  const splitPane = (paneId: string): void => {
    editors.splitPane(paneId, 'horizontal', 'second');
    // The Tab key would lead there through the old pane, which opens the next document then.
    document.querySelector<HTMLElement>('[role="treeitem"][tabindex="0"]')?.focus();
  };
  return (
    <>
      {external.failure !== null && (
        <div className="desktop-workspace-surface-alert" role="alert" dir="auto">
          {t('workspace.node.error.operationFailedDetail', {
            detail: bidiIsolate(explainFailure(external.failure, t)),
          })}
        </div>
      )}
      <EditorSplitView
        editorGroup={editors.state}
        layout={editors.paneLayout}
        renderDocument={renderDocument}
        fileDrop={fileDrop}
        emptySlot={emptySlot}
        onOpenExternal={(path) => void external.open(path)}
        onClosePane={editors.closePane}
        onSplitPane={splitPane}
        onFocusPane={onFocusPane}
        onMovePane={editors.movePane}
        onResizeSplit={editors.resizeSplit}
      />
    </>
  );
}

/**
 * What a document passes on to its preview unchanged. Deriving it from the preview's own props
 * keeps the two in step.
 */
type Shown = Pick<FilePreviewProps, 'workspace' | 'dataPort' | 'environment' | 'markdownEnvironment'>;

interface EditorPaneDocumentProps extends Shown {
  readonly editor: EditorInput;
  readonly reports: EditorPaneReports;
}

/** Does not render again when only the layout of the panes changes. */
const EditorPaneDocument = memo(({ editor, reports, ...preview }: EditorPaneDocumentProps): ReactNode => {
  const { t } = useLocalization();
  // Without a root, or when the document has no path in it, this becomes an empty string, because
  // the hooks below have to be called with a string in either case.
  const path = (editor.rootUri && getWorkspaceResourcePath(editor.rootUri, editor.resourceUri)) ?? '';
  const rootPath = preview.workspace.path;
  // Becomes null once the reader has gone from this change to another document, and the preview
  // then gets no edit to show.
  const aiEditFile = useUnseenAiEditFile(rootPath, path);
  const { openExternalFile } = preview.environment;
  const viewerPacks = useViewerPackAdapter({ rootPath, relativePath: path, openExternalFile });
  return (
    <EditorFindContributionProvider onCommandChange={reports.onFindCommandChange}>
      <EditorPaneMenuContributionProvider onContributionChange={reports.onMenuContributionChange}>
        {agentFilePresenceStore && editor.rootUri && (
          <AgentFilePresenceBadge rootPath={rootPath} path={path} store={agentFilePresenceStore} />
        )}
        <FilePreview
          {...preview}
          node={createDocumentNode(editor.resource, editor.label)}
          aiEditFile={aiEditFile}
          viewerExtensionAdapter={viewerPacks}
          showHeader={false}
          saveMode="auto"
          loadingIndicator={<InlineLoading label={null} ariaLabel={t('editor.loadingFile')} />}
        />
      </EditorPaneMenuContributionProvider>
    </EditorFindContributionProvider>
  );
}, areEditorPaneDocumentPropsEqual);

/**
 * Tells memo whether a document may keep its last rendering. Links are taken out of both sides
 * because they are compared under a condition. A prop added to EditorPaneDocumentProps must be
 * added here too, or its changes will not reach the screen.
 */
function areEditorPaneDocumentPropsEqual(
  { markdownEnvironment: knownLinks, ...before }: EditorPaneDocumentProps,
  { markdownEnvironment, ...after }: EditorPaneDocumentProps,
): boolean {
  // A new markdownEnvironment alone renders just those documents whose viewer depends on others.
  // With the same editor and other props, an image whose policy names no semantic inputs stays as
  // it is, while a viewer that names one renders again.
  return (
    before.editor === after.editor &&
    before.reports === after.reports &&
    before.workspace === after.workspace &&
    before.dataPort === after.dataPort &&
    before.environment === after.environment &&
    (knownLinks === markdownEnvironment || !followsLinks(after.editor))
  );
}

/** Most viewers show nothing of the documents around their own. */
function followsLinks({ resource, label }: EditorInput): boolean {
  // Asks the viewer's policy rather than the file type, so a viewer takes part by declaring at
  // least one semantic input.
  return getEditorProviderPolicy(createDocumentNode(resource, label)).semanticInputs.length > 0;
}
