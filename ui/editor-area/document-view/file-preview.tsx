import {
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useState,
  useSyncExternalStore,
  type ReactNode,
} from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import type { DocumentDataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import type { WorkspaceContentChange } from '../../core/workspace-content-change.ts';
import { canReadDocument } from '../../documents/inputs/document-input-runtime.ts';
import { getEditorStorageIdentity } from '../../documents/inputs/editor-storage-identity.ts';
import { useDocumentInput } from './use-document-input.ts';
import { createDocumentIdentity, type DocumentIdentity } from '../../documents/editing/document-identity.ts';
import type {
  DocumentPersistedCommit,
  EditorSaveMode,
} from '../../documents/editing/document-session-types.ts';
import {
  findDocumentWorkingCopy,
  subscribeDocumentWorkingCopyStatuses,
} from '../../documents/editing/document-working-copies.ts';
import { EditorPaneCrashBoundary } from '../panes/editor-pane-crash-boundary.tsx';
import { EditorTaskBoundary } from '../../documents/tasks/editor-task-context.tsx';
import { getRendererPerformanceTracker } from '../../core/performance/renderer-performance.ts';
import type { DocumentSourceKind } from '../../viewers/document-source-kind.ts';
import type { ViewerEnvironment, ViewerFolderServices } from '../../viewers/viewer-contract.ts';
import { resolveViewerSurfacePreparationForDocument } from '../../viewers/viewer-pack-routing.ts';
import { DataNodeEditorHost } from './data-node-editor-host.tsx';
import { DocumentAssetImportBoundary, EditorPreviewServicesBoundary } from './document-services.tsx';
import { DocumentSurfaceHost } from './document-surface-host.tsx';
import { DocumentSurfacePending, DocumentSurfaceReadinessBoundary } from './document-surface-readiness.tsx';
import type { EditorDocumentHostProps } from './editor-document-host.tsx';
import { FilePreviewHeader } from './file-preview-header.tsx';

interface PreviewedDocument {
  readonly node: DocumentDataNode;
  /** The folder that holds the document. */
  readonly workspace: Pick<Workspace, 'id' | 'path' | 'markdownDialect'>;
  readonly dataPort: DataPort;
  readonly environment: ViewerEnvironment;
  /** Tells which files have changed. */
  readonly refresh?: WorkspaceContentChange | null | undefined;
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
  /** Hears of every save of the document, also after another one is shown. */
  readonly onDocumentPersisted?: ((commit: DocumentPersistedCommit) => void) | undefined;
}

export interface FilePreviewProps extends Omit<PreviewedDocument, 'node'> {
  readonly node: DocumentDataNode | null;
  /** Shown when there is no document. */
  readonly emptySlot?: ReactNode;
  /** A line with the document's name above it; true unless given. */
  readonly showHeader?: boolean | undefined;
  /** What can be done with the document, at the end of the header. */
  readonly actionSlot?: ReactNode | ((node: DocumentDataNode) => ReactNode);
}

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
  const { documentSourceKind: sourceKind = 'local', viewerExtensionAdapter } = shared;
  const path = node?.path;
  useLayoutEffect(() => {
    if (path) getRendererPerformanceTracker().markActiveDocument(path, 'preview_shell_committed');
  }, [path]);
  const preparation = node
    ? resolveViewerSurfacePreparationForDocument({ ...node, sourceKind }, viewerExtensionAdapter)
    : 'hidden-safe';
  return (
    <DocumentSurfaceHost
      surfaceKey={node?.path ?? EMPTY_SURFACE}
      surfacePreparation={preparation}
      pendingIndicator={shared.loadingIndicator}
    >
      {({ onSurfaceReady }) => {
        if (!node) {
          return (
            <DocumentSurfaceReadinessBoundary readinessKey={EMPTY_SURFACE} onReady={onSurfaceReady}>
              {emptySlot ?? <div className="empty-preview">{t('shared-ui.preview.selectFile')}</div>}
            </DocumentSurfaceReadinessBoundary>
          );
        }
        const onReady = (): void => {
          onSurfaceReady();
          getRendererPerformanceTracker().markActiveDocument(node.path, 'preview_ready');
        };
        return (
          <>
            {showHeader && (
              <FilePreviewHeader
                node={node}
                fileIconTheme={shared.environment.fileIconTheme}
                actions={typeof actionSlot === 'function' ? actionSlot(node) : actionSlot}
              />
            )}
            <EditorPaneCrashBoundary
              failureTitle={t('shared-ui.preview.crashed')}
              resetKey={`${node.path}:${shared.refresh?.sequence}`}
              onCrash={onReady} // the failure is to be seen
            >
              <PreviewWhenFree
                node={node}
                surfacePreparation={preparation}
                onSurfaceReady={onReady}
                {...shared}
              />
            </EditorPaneCrashBoundary>
          </>
        );
      }}
    </DocumentSurfaceHost>
  );
}

type PreviewSurface = Pick<EditorDocumentHostProps, 'surfacePreparation' | 'onSurfaceReady'>;

const ASK_AGAIN_MS = 250;

/** A document that is being moved or closed can't be read now, but perhaps in a moment. */
function PreviewWhenFree(props: PreviewedDocument & PreviewSurface): ReactNode {
  const { node, dataPort, loadingIndicator } = props;
  const { t } = useLocalization();
  const storageIdentity = getEditorStorageIdentity(dataPort);
  const identity = createDocumentIdentity({ storageIdentity }, node.path);
  const isFree = () => canReadDocument(identity);
  const [isOpen, setOpen] = useState(isFree);
  useEffect(() => {
    if (isOpen) return;
    const timer = setInterval(() => setOpen(isFree), ASK_AGAIN_MS);
    return () => clearInterval(timer);
  });
  if (!isOpen) {
    return (
      <DocumentSurfacePending label={t('editor.loadingFile')}>{loadingIndicator}</DocumentSurfacePending>
    );
  }
  return (
    <EditorTaskBoundary storageIdentity={storageIdentity} resource={node.path}>
      <OpenPreview identity={identity} onClosed={() => setOpen(false)} {...props} />
    </EditorTaskBoundary>
  );
}

function OpenPreview({
  identity,
  onClosed,
  node,
  workspace,
  dataPort,
  refresh = null,
  loadSource = true,
  saveMode = 'manual',
  hideSourceView = false,
  onDocumentPersisted,
  ...host
}: PreviewedDocument &
  PreviewSurface & {
    readonly identity: DocumentIdentity;
    readonly onClosed: () => void;
  }): ReactNode {
  const input = useDocumentInput(loadSource ? node : null, dataPort, refresh);
  const { content: read, isClosed } = input;
  const tellOfClosing = useEffectEvent(onClosed);
  useLayoutEffect(() => {
    if (isClosed) tellOfClosing(); // it may stay after all
  }, [isClosed]);
  useEffect(() => {
    if (read) getRendererPerformanceTracker().markActiveDocument(node.path, 'content_ready');
  }, [read, node.path]);
  const folderServices = useMemo(() => describeFolder(workspace, dataPort), [workspace, dataPort]);
  const hasText = typeof read?.content === 'string';
  const unsaved = useUnsavedText(hasText ? null : identity);
  return (
    <EditorPreviewServicesBoundary services={dataPort.previewServices} revision={input.generation}>
      <DocumentAssetImportBoundary port={dataPort.editorAssets}>
        <DataNodeEditorHost
          {...host}
          node={node}
          markdownDialect={workspace.markdownDialect}
          folderServices={folderServices}
          fileContent={unsaved ? { ...node, ...read, ...unsaved } : read}
          fileUrl={input.fileUrl}
          deferFallbackContent={input.loading}
          loading={input.loading}
          error={input.error}
          isGone={input.isGone}
          fileUrlLoading={input.fileUrlLoading}
          fileUrlError={input.fileUrlError}
          documentPersistence={dataPort.documentPersistence ?? null}
          saveMode={saveMode}
          hideSourceView={hideSourceView}
          onDocumentPersisted={(commit) => {
            input.applyPersistedCommit(commit);
            onDocumentPersisted?.(commit);
          }}
        />
      </DocumentAssetImportBoundary>
    </EditorPreviewServicesBoundary>
  );
}

function describeFolder({ id, path }: PreviewedDocument['workspace'], port: DataPort): ViewerFolderServices {
  const { listChildren, readFile, appPreview, convertOfficeDocumentToDocx } = port;
  return {
    workspaceId: id,
    workspaceRoot: path,
    contextMapEnvironment: { revision: 0, listChildren, ...(readFile && { readFile }) },
    appPreview,
    convertOfficeDocumentToDocx,
  };
}

/** The file may be gone, or hold no text any more: what the user has typed stays on the screen all the same. */
function useUnsavedText(
  identity: DocumentIdentity | null,
): { content: string; version: string | null } | null {
  return useSyncExternalStore(subscribeDocumentWorkingCopyStatuses, () => {
    const session = identity && findDocumentWorkingCopy(identity)?.session;
    const isNeeded = session && (session.hasUnpersistedChanges() || session.getState().hasReplacedText);
    return isNeeded ? session.getPersistedBaseline() : null;
  });
}
