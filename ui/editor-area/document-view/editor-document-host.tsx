/*
 * Picks what stands in the place of one document: a viewer pack's view, a pending notice, a reason
 * why it can't be shown, or a preset viewer. The checks run in order and the first that applies
 * returns, so each later one relies on what the earlier ones have ruled out. What is left goes to
 * the preset viewer, with a context put together from the environment, the surroundings and the
 * document, inside either an editing session or a read-only frame. A readiness boundary around all
 * of it reports when the result has been drawn.
 */
import { useEffect, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { Failure } from '#shared/coded-error.ts';
import type { AiEditFile } from '#shared/edit-review/ai-edit-records.ts';
import type { ViewerSurfacePreparation } from '#shared/documents/viewers/preset-viewer-contract.ts';
import { exceedsUtf8ByteLimit } from '../../core/utf8-length.ts';
import { DocumentSessionBoundary } from '../../documents/editing/document-session-boundary.tsx';
import type { EditorSaveMode } from '../../documents/editing/document-session-types.ts';
import { useOpenDocument } from '../../documents/open-document-context.tsx';
import { EditorFindHost } from '../../viewers/find/editor-find-host.tsx';
import { resolveEditorAccess } from '../../viewers/editor-access.ts';
import {
  DEFAULT_EDITOR_INTERACTION_PREFERENCES,
  type EditorDocument,
  type ViewerEnvironment,
  type ViewerSurroundings,
} from '../../viewers/viewer-contract.ts';
import type { ViewerExtensionHostAdapter } from '../../viewers/viewer-pack-routing.ts';
import { resolveEditorViewer } from '../../viewers/viewer-registry.ts';
import { DocumentSurfacePending } from '../../viewers/surface/document-surface-pending.tsx';
import { DocumentSurfaceReadinessBoundary } from './document-surface-readiness.tsx';
import { EditorUnavailableState } from '../../viewers/surface/editor-unavailable-state.tsx';
import { renderExternalViewer } from './external-viewer.tsx';
import { preloadPresetViewer, PresetViewerRenderer } from './preset-viewer-renderer.tsx';
import { ReadOnlyDocument } from './read-only-document.tsx';

export interface EditorDocumentHostProps {
  readonly document: EditorDocument;
  readonly environment: ViewerEnvironment;
  readonly surroundings: ViewerSurroundings;
  readonly loading: boolean;
  readonly loadingIndicator?: ReactNode;
  /** "hidden-safe" unless given. */
  readonly surfacePreparation?: ViewerSurfacePreparation | undefined;
  /** Called when the document can be seen as it is. */
  readonly onSurfaceReady?: (() => void) | undefined;
  /**
   * Hides an unread document once loading is over; where there is text, it is just handed to the
   * viewer.
   */
  readonly error: Failure | null;
  /**
   * Text that is still at hand stays on the screen all the same.
   */
  readonly isGone: boolean;
  readonly fileUrlLoading: boolean;
  readonly fileUrlError: Failure | null;
  readonly saveMode: EditorSaveMode;
  readonly hideSourceView: boolean;
  /** What an agent has changed in the document, while the user looks through it. */
  readonly aiEditFile: AiEditFile | null;
  /** Null where there are no viewer packs. */
  readonly viewerExtensionAdapter: ViewerExtensionHostAdapter | null;
}

/** Shows a document, and tells when it can be seen. */
export function EditorDocumentHost(props: EditorDocumentHostProps): ReactNode {
  // The key of the open document goes before the path. Another key mounts the boundary and
  // everything in it anew, so a viewer loses its own state then.
  const readinessKey = useOpenDocument()?.key ?? props.document.path;
  return (
    <DocumentSurfaceReadinessBoundary readinessKey={readinessKey} onReady={props.onSurfaceReady}>
      <EditorDocumentSurface {...props} />
    </DocumentSurfaceReadinessBoundary>
  );
}

/** Finds who shows the document, and connects what can be edited with its open instance. */
function EditorDocumentSurface(props: EditorDocumentHostProps): ReactNode {
  const { document, environment, loading, error, viewerExtensionAdapter } = props;
  const { t } = useLocalization();
  const openDocument = useOpenDocument();
  const { viewer, format, resolvedExtension } = resolveEditorViewer(document);
  // Preloading the viewer while the document is still being read lets the two waits overlap.
  useEffect(() => {
    if (loading) preloadPresetViewer(viewer).catch(() => {}); // whoever shows it hears of it
  }, [loading, viewer]);

  // Packs are asked before any limit or error of the preset viewers counts. The hooks have to stay
  // above this return, since React needs the same ones in each render.
  const external = viewerExtensionAdapter && renderExternalViewer(document, viewerExtensionAdapter, !loading);
  if (external) return external;

  // Only an explicit false shuts the preview out; a viewer that says nothing gets it.
  const preview = viewer.allowPreviewContent === false ? null : document.preview;
  // An empty file has the text '' and counts as read, because ?? passes over null and undefined
  // alone.
  const text = document.content ?? document.readOnlyText?.text;
  const content = text ?? preview ?? '';
  const { source } = viewer;
  const { maxSourceBytes } = viewer.resourcePolicy;
  const readsText = source === 'content' || source === 'content-and-resource';
  const unavailable = (message: string): ReactNode => (
    <EditorUnavailableState
      message={message}
      documentPath={document.path}
      openExternalFile={environment.openExternalFile}
    />
  );
  // The limit is in UTF-8 bytes, not in characters: "é" has length 1 but takes 2 bytes. A preview
  // that stands in for the text is measured too.
  if (readsText && exceedsUtf8ByteLimit(content, maxSourceBytes)) {
    return unavailable(t('editor.unavailable.resourceLimit', { limit: formatByteLimit(maxSourceBytes) }));
  }
  const isUnread = source !== 'resource' && text === undefined;
  // Where the document makes itself visible, its indicator already lies over it.
  const loadingIndicator = props.surfacePreparation === 'requires-visible' ? null : props.loadingIndicator;
  // With a preview at hand the viewer is drawn at once and gets the text later.
  if (isUnread && loading && !preview) {
    return (
      <DocumentSurfacePending label={t('editor.loadingFile')}>{loadingIndicator}</DocumentSurfacePending>
    );
  }
  // There is no offer to open the file in another program here, as there is nothing left to open.
  if (text === undefined && props.isGone) {
    const message = t('editor.unavailable.missing', { name: bidiIsolate(document.name) });
    return <EditorUnavailableState message={message} documentPath={document.path} />;
  }
  // A preview may be cut, and must not stand for a file that can't be read.
  if (isUnread && !loading && error !== null) return unavailable(explainFailure(error, t));
  // Null means that the file has been read and holds no text, undefined that nothing is known yet.
  // A read-only text also comes with null content, but then text is set and this is passed over.
  if (readsText && text === undefined && document.content === null)
    return unavailable(t('editor.unavailable.notText'));

  // What is named here gets a default or is worked out for this document below; the rest reaches
  // the viewer as it is.
  const {
    fileIconTheme = 'default',
    editorInteractionPreferences = DEFAULT_EDITOR_INTERACTION_PREFERENCES,
    htmlTrustMode = 'safe',
    resolveOfficeEditorActions,
    ...hostServices
  } = environment;
  const persistenceAvailable = openDocument?.canBeSaved ?? false;
  const access = resolveEditorAccess({
    viewer,
    document,
    format,
    resolvedExtension,
    content,
    persistenceAvailable,
  });
  const canEdit = access.kind === 'editable';
  // Later entries win: the surroundings replace host services of the same name, and the fields
  // written out replace both.
  const shown = (
    <PresetViewerRenderer
      viewer={viewer}
      loadingIndicator={loadingIndicator}
      context={{
        ...hostServices,
        ...props.surroundings,
        document,
        format,
        resolvedExtension,
        content,
        resourcePolicy: viewer.resourcePolicy,
        fileUrl: document.url ?? null,
        fileUrlLoading: props.fileUrlLoading,
        fileUrlError: props.fileUrlError,
        loading,
        error,
        canEdit,
        hideSourceView: props.hideSourceView || !viewer.providerPolicy.sourceToggle,
        aiEditFile: props.aiEditFile,
        fileIconTheme,
        editorInteractionPreferences,
        htmlTrustMode,
        officeEditorActions: resolveOfficeEditorActions?.(document) ?? [],
      }}
    />
  );
  // A change between editable and read-only swaps the component around the viewer, so React mounts
  // the viewer anew. The reason is passed on just for viewers that read the text.
  return (
    <EditorFindHost documentId={openDocument?.key ?? document.path}>
      {canEdit && openDocument ? (
        <DocumentSessionBoundary
          document={openDocument}
          saveMode={props.saveMode}
          showSaveStatus={editorInteractionPreferences.showSaveStatus}
        >
          {shown}
        </DocumentSessionBoundary>
      ) : (
        <ReadOnlyDocument reason={readsText ? document.readOnlyText?.reason : undefined}>
          {shown}
        </ReadOnlyDocument>
      )}
    </EditorFindHost>
  );
}

/**
 * Whole megabytes are given as such, anything else in kilobytes rounded up: 2097152 gives "2 MB",
 * 1572864 would be 1.5 and gives "1536 KB", and 100 gives "1 KB".
 */
function formatByteLimit(bytes: number): string {
  const megabytes = bytes / 1024 ** 2;
  return megabytes >= 1 && Number.isInteger(megabytes) ? `${megabytes} MB` : `${Math.ceil(bytes / 1024)} KB`;
}
