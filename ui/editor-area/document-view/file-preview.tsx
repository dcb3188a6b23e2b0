/*
 * Shows one document node inside a surface host, from the empty state through loading to the
 * mounted editor. FilePreview opens the document by port and path, OpenPreview puts a crash
 * boundary around it, and ReadPreview states what has to be read and hands the result to the
 * editor host. Content, addresses and errors come down from the document's input, to which the two
 * inner components subscribe. The ready callback runs the other way: the empty state, the editor
 * host or a crash calls it, and the surface host learns that the new surface can be seen.
 */
import { useEffect, useLayoutEffect, useMemo, useSyncExternalStore, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import type { DocumentDataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import type { EditorSaveMode } from '../../documents/editing/document-session-types.ts';
import type { OpenDocument } from '../../documents/open-document.ts';
import { OpenDocumentBoundary } from '../../documents/open-document-context.tsx';
import { EditorPaneCrashBoundary } from '../panes/editor-pane-crash-boundary.tsx';
import { getRendererPerformanceTracker } from '../../core/performance/renderer-performance.ts';
import type { DocumentSourceKind } from '../../viewers/document-source-kind.ts';
import type { MarkdownWorkspaceEnvironment } from '../../viewers/markdown-workspace.ts';
import type { ViewerEnvironment } from '../../viewers/viewer-contract.ts';
import { resolveViewerSurfacePreparationForDocument } from '../../viewers/viewer-pack-routing.ts';
import { ViewerServicesBoundary } from '../../viewers/viewer-services.tsx';
import { DataNodeEditorHost } from './data-node-editor-host.tsx';
import { DocumentSurfaceHost } from './document-surface-host.tsx';
import { DocumentSurfacePending } from '../../viewers/surface/document-surface-pending.tsx';
import { DocumentSurfaceReadinessBoundary } from './document-surface-readiness.tsx';
import type { EditorDocumentHostProps } from './editor-document-host.tsx';
import { FilePreviewHeader } from './file-preview-header.tsx';
import { useDocumentAt, useDocumentInput } from './use-document-input.ts';

/**
 * Common to the outer and the inner components, so that FilePreview can pass everything but the
 * node on in one spread.
 */
interface PreviewedDocument {
  readonly node: DocumentDataNode;
  /** The folder that holds the document. */
  readonly workspace: Pick<Workspace, 'id' | 'path' | 'markdownDialect'>;
  readonly dataPort: DataPort;
  /** Null where no document links to another one. */
  readonly markdownEnvironment: MarkdownWorkspaceEnvironment | null;
  readonly environment: ViewerEnvironment;
  /** False shows the document without reading it; nobody can edit it then. */
  readonly loadSource?: boolean | undefined;
  readonly loadingIndicator?: ReactNode | undefined;
  /** "manual" unless given. */
  readonly saveMode?: EditorSaveMode | undefined;
  readonly hideSourceView?: boolean | undefined;
  readonly aiEditFile: EditorDocumentHostProps['aiEditFile'];
  /** "local" unless given. */
  readonly documentSourceKind?: DocumentSourceKind | undefined;
  readonly viewerExtensionAdapter: EditorDocumentHostProps['viewerExtensionAdapter'];
}

/**
 * Here the node may be null. FilePreview settles that case before it mounts OpenPreview, which
 * relies on a node.
 */
export interface FilePreviewProps extends Omit<PreviewedDocument, 'node'> {
  readonly node: DocumentDataNode | null;
  /** Shown when there is no document. */
  readonly emptySlot?: ReactNode;
  /** A line with the document's name above it; true unless given. */
  readonly showHeader?: boolean | undefined;
  /** What can be done with the document, at the end of the header. */
  readonly actionSlot?: ReactNode | ((node: DocumentDataNode) => ReactNode);
}

/**
 * Stands in for a path when there is no node, both as the key of the surface and as the key of its
 * readiness.
 */
const EMPTY_SURFACE = 'file-preview:empty';

/** Shows and edits one document of a workspace. The one before stays until the next can be seen. */
export function FilePreview({
  node,
  emptySlot,
  showHeader = true,
  actionSlot,
  ...shared
}: FilePreviewProps): ReactNode {
  const { t } = useLocalization();
  const { documentSourceKind: sourceKind = 'local', viewerExtensionAdapter, loadingIndicator } = shared;
  const path = node?.path;
  // Marks the commit of the shell once for each path, whether or not the document could be opened
  // by then.
  useLayoutEffect(() => {
    if (path) getRendererPerformanceTracker().markActiveDocument(path, 'preview_shell_committed');
  }, [path]);
  // Stays null while the document is closed, even though there is a node. The header can then be
  // drawn already, with the pending state below it.
  const document = useDocumentAt(shared.dataPort, path ?? null);
  // Worked out from the node and not from the opened document, so the surface host has it from the
  // first render on.
  const preparation = node
    ? resolveViewerSurfacePreparationForDocument({ ...node, sourceKind }, viewerExtensionAdapter)
    : 'hidden-safe';
  // The key is that of the open document, else the path, else the constant for the empty state. A
  // node whose document can't be opened yet thus has a surface of its own.
  return (
    <DocumentSurfaceHost
      surfaceKey={document?.key ?? node?.path ?? EMPTY_SURFACE}
      surfaceName={node?.path}
      surfacePreparation={preparation}
      pendingIndicator={loadingIndicator}
      pendingLabel={t('editor.loadingFile')}
    >
      {({ onSurfaceReady }) => {
        // No viewer is mounted here that could report readiness, so the boundary does it for the
        // empty slot.
        if (!node) {
          return (
            <DocumentSurfaceReadinessBoundary readinessKey={EMPTY_SURFACE} onReady={onSurfaceReady}>
              {emptySlot ?? <div className="empty-preview">{t('shared-ui.preview.selectFile')}</div>}
            </DocumentSurfaceReadinessBoundary>
          );
        }
        // A crash of the viewer calls this too, so the mark says that there is something to see,
        // not that the viewer has drawn the document.
        const onReady = (): void => {
          onSurfaceReady();
          getRendererPerformanceTracker().markActiveDocument(node.path, 'preview_ready');
        };
        // The header stands outside the crash boundary of OpenPreview: the name and the actions
        // remain when a viewer fails. The pending branch doesn't call onReady, as the document is
        // still to come.
        return (
          <>
            {showHeader && (
              <FilePreviewHeader
                node={node}
                fileIconTheme={shared.environment.fileIconTheme}
                actions={typeof actionSlot === 'function' ? actionSlot(node) : actionSlot}
              />
            )}
            {document ? (
              <OpenPreview
                document={document}
                node={node}
                surfacePreparation={preparation}
                onSurfaceReady={onReady}
                {...shared}
              />
            ) : (
              <DocumentSurfacePending label={t('editor.loadingFile')}>
                {loadingIndicator}
              </DocumentSurfacePending>
            )}
          </>
        );
      }}
    </DocumentSurfaceHost>
  );
}

type OpenPreviewProps = PreviewedDocument &
  Pick<EditorDocumentHostProps, 'surfacePreparation' | 'onSurfaceReady'> & {
    /**
     * Not null, unlike the result of useDocumentAt, so the hooks below can use its input without a
     * check.
     */
    readonly document: OpenDocument;
  };

/** Shows the document. After a crash of its viewer, the next read of the document starts the viewer again. */
function OpenPreview(props: OpenPreviewProps): ReactNode {
  const { input } = props.document;
  const { t } = useLocalization();
  // Read outside the boundary, so this subscription outlives a crash of what is inside. The
  // snapshot is reduced to the generation, and other changes of the input don't render this
  // component again.
  const generation = useSyncExternalStore(input.subscribe, () => input.getSnapshot().generation);
  // A new generation changes the key, say from "a.md:3" to "a.md:4", and that lets the boundary
  // try its children again. The path is part of it because two documents can have the same
  // generation.
  return (
    <EditorPaneCrashBoundary
      failureTitle={t('shared-ui.preview.crashed')}
      resetKey={`${props.node.path}:${generation}`}
      onCrash={props.onSurfaceReady} // the failure is to be seen
    >
      <ReadPreview {...props} />
    </EditorPaneCrashBoundary>
  );
}

function ReadPreview({
  document,
  node,
  workspace,
  dataPort,
  markdownEnvironment,
  loadSource = true,
  saveMode = 'manual',
  hideSourceView = false,
  ...host
}: OpenPreviewProps): ReactNode {
  // Tells the input what the viewer needs before subscribing to it. With loadSource false it asks
  // for neither content nor an address.
  const input = useDocumentInput(document, node, loadSource);
  const { content, loading } = input;
  useEffect(() => {
    if (content) getRendererPerformanceTracker().markActiveDocument(node.path, 'content_ready');
  }, [content, node.path]);
  // Remains the same object until the workspace or the environment is another one, so a render
  // caused by new content doesn't look like a change of surroundings.
  const surroundings = useMemo(
    () => ({ workspaceId: workspace.id, workspaceRoot: workspace.path, markdownEnvironment }),
    [workspace, markdownEnvironment],
  );
  // The rest props come first, so the values named after them win. The generation also goes to the
  // viewer services as their revision, which ties them to the same read as the content.
  return (
    <OpenDocumentBoundary document={document}>
      <ViewerServicesBoundary dataPort={dataPort} revision={input.generation}>
        <DataNodeEditorHost
          {...host}
          node={node}
          markdownDialect={workspace.markdownDialect}
          surroundings={surroundings}
          fileContent={content}
          fileUrl={input.fileUrl}
          deferFallbackContent={loading}
          loading={loading}
          error={input.error}
          isGone={input.isGone}
          fileUrlLoading={input.fileUrlLoading}
          fileUrlError={input.fileUrlError}
          saveMode={saveMode}
          hideSourceView={hideSourceView}
        />
      </ViewerServicesBoundary>
    </OpenDocumentBoundary>
  );
}
