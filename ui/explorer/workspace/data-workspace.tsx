/*
 * Lays out a workspace as a header, the explorer column and a main area with the open document.
 * Two hooks supply everything that changes: one yields the model with state, tree and navigation,
 * the other the explorer's layout. Both are called at the top and passed down, so column, tree and
 * preview work from the same values. Most regions can be replaced by the host through slots that
 * receive the current state, and the built-in header and preview appear when their slot yields
 * nothing.
 */
import type { CSSProperties, ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { getAiEditFileForPath } from '#shared/edit-review/ai-edit-records.ts';
import { FilePreview } from '../../editor-area/document-view/file-preview.tsx';
import { ProjectsHeader } from '../tree/projects-header.tsx';
import './data-workspace.css';
import { renderSlot, type DataWorkspaceProps } from './data-workspace-props.ts';
import { ExplorerColumn } from './explorer-column.tsx';
import { getBreadcrumb } from './shown-nodes.ts';
import { useDataWorkspace, type DataWorkspaceModel } from './use-data-workspace.ts';
import { useExplorerPane } from './use-explorer-pane.ts';
import { WorkspaceExplorer } from './workspace-explorer.tsx';

/** The files of a workspace, and beside them the open document, or what the host shows in its place. */
export function DataWorkspace(props: DataWorkspaceProps): ReactNode {
  const { workspace, showHeader = true, resizableExplorer = false } = props;
  const { t } = useLocalization();
  // Held here and not in the explorer, so the selection, the active document and the tree do not
  // depend on whether the pane's content is mounted.
  const model = useDataWorkspace(props);
  const pane = useExplorerPane(props);
  const { state, tree, navigation } = model;
  const { resize } = pane;
  // The data attributes use undefined for "no", because React leaves such an attribute out,
  // whereas false would be written as the text "false" and still match a selector that tests for
  // presence. The width goes to the stylesheet as a custom property in pixels. A navigation error
  // is shown above the main view and does not replace it, so the document that could not be left
  // stays in sight.
  return (
    <section className="data-workspace">
      {showHeader &&
        (renderSlot(props.headerSlot, state) ?? (
          <ProjectsHeader
            pathSegments={getBreadcrumb(tree, workspace.name, state.activePath).map((label) => ({ label }))}
            actionSlot={renderSlot(props.headerActionSlot, state)}
          />
        ))}
      <div
        className="data-content"
        data-explorer-collapsed={resize.collapsed || undefined}
        data-explorer-gesture={resize.phase === 'idle' ? undefined : resize.phase}
        data-explorer-dragging={resize.dragging || undefined}
        data-resizable-explorer={resizableExplorer || undefined}
        style={{ '--data-explorer-width': `${resize.width}px` } as CSSProperties}
      >
        <ExplorerColumn host={props} state={state} pane={pane}>
          <WorkspaceExplorer host={props} model={model} />
        </ExplorerColumn>
        {resize.collapsed && props.collapsedExplorerSlot !== undefined && (
          <div className="data-explorer-collapsed-slot">{renderSlot(props.collapsedExplorerSlot, state)}</div>
        )}
        <main className="browser-column desktop-editor-panel">
          {navigation.error !== null && (
            <div className="editor-inline-error" role="alert" dir="auto">
              {t('editor.session.saveFailedDetail', {
                detail: bidiIsolate(explainFailure(navigation.error, t)),
              })}
            </div>
          )}
          <div className="data-main-view-frame" data-view-mode={props.mainSlot ? 'custom' : 'files'}>
            {renderSlot(props.mainSlot, state) ?? <WorkspacePreview host={props} model={model} />}
          </div>
        </main>
      </div>
    </section>
  );
}

/**
 * Hands the selected file to the preview together with the host's options. Reading goes through
 * the port in the state, not the one in the host's props, so the preview shares it with others
 * that use the state.
 */
function WorkspacePreview({
  host,
  model: { state, isMissing },
}: {
  readonly host: DataWorkspaceProps;
  readonly model: DataWorkspaceModel;
}): ReactNode {
  const { t } = useLocalization();
  // A path without a node means that the document is named but not found in the tree so far, as
  // when the host starts with a path whose folder is still unread.
  const isSought = state.activePath !== null && state.activeNode === null;
  // Two stages share this element. While the search runs it is empty and marked busy; once the
  // document is known to be missing it becomes an alert with a title. It takes the place of the
  // host's empty slot, which would wrongly suggest that nothing was chosen.
  const sought = (
    <div className="empty-preview" aria-busy={!isMissing} role={isMissing ? 'alert' : undefined}>
      {isMissing && t('editor.unavailable.title')}
    </div>
  );
  return (
    <>
      {host.previewAccessorySlot !== undefined && (
        <div className="data-preview-accessory">{renderSlot(host.previewAccessorySlot, state)}</div>
      )}
      <FilePreview
        node={state.selectedFile}
        workspace={host.workspace}
        dataPort={state.dataPort}
        environment={state.viewerEnvironment}
        markdownEnvironment={state.markdownEnvironment}
        loadSource={host.loadActiveFileSource}
        showHeader={host.showPreviewHeader}
        actionSlot={host.previewActionSlot}
        loadingIndicator={host.loadingIndicator}
        saveMode={host.editorSaveMode}
        hideSourceView={host.hidePreviewSourceView}
        aiEditFile={getAiEditFileForPath(host.aiEditRequest, state.activePath)}
        documentSourceKind={host.documentSourceKind}
        viewerExtensionAdapter={host.viewerExtensionAdapter ?? null}
        emptySlot={isSought ? sought : host.emptySlot}
      />
    </>
  );
}
