/*
 * Decides what stands in the place of a document. An external viewer is asked first; after it come
 * the states in which nothing can be drawn, such as too large, loading, gone, failed or not text;
 * what remains goes to the preset viewer. That viewer is wrapped in a document session only if
 * access resolves to editable and there is persistence. The checks return early, so their order
 * decides which message wins when several apply.
 */
import { useEffect, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DocumentPersistencePort } from '../core/document-persistence.ts';
import { DocumentSessionBoundary } from '../documents/document-session-boundary.tsx';
import type { DocumentPersistedCommit, EditorSaveMode } from '../documents/document-session-types.ts';
import { EditorFindHost } from '../editor-find/editor-find-host.tsx';
import { resolveEditorAccess } from '../viewers/editor-access.ts';
import {
  DEFAULT_EDITOR_INTERACTION_PREFERENCES,
  type EditorDocument,
  type ViewerEnvironment,
} from '../viewers/viewer-contract.ts';
import type { ViewerExtensionHostAdapter } from '../viewers/viewer-pack-routing.ts';
import { resolveEditorViewer } from '../viewers/viewer-registry.ts';
import { DocumentSurfacePending } from './document-surface-readiness.tsx';
import { EditorUnavailableState } from './editor-unavailable-state.tsx';
import { renderExternalViewer } from './external-viewer.tsx';
import { preloadPresetViewer, PresetViewerRenderer } from './preset-viewer-renderer.tsx';
import { exceedsUtf8ByteLimit, formatByteLimit } from './source-admission.ts';

export interface EditorDocumentHostProps {
  readonly document: EditorDocument;
  readonly environment: ViewerEnvironment;
  readonly loading: boolean;
  readonly loadingIndicator?: ReactNode;
  readonly error: string | null;
  readonly isGone: boolean;
  readonly fileUrlLoading: boolean;
  readonly fileUrlError: string | null;
  readonly inputGeneration: number;
  /** Without it the document can't be edited. */
  readonly documentPersistence: DocumentPersistencePort | null;
  readonly saveMode: EditorSaveMode;
  readonly hideSourceView: boolean;
  readonly onDocumentPersisted?: ((commit: DocumentPersistedCommit) => void) | undefined;
  readonly viewerExtensionAdapter?: ViewerExtensionHostAdapter | null | undefined;
}

/** Finds who shows the document, and connects what can be edited with its open instance. */
export function EditorDocumentHost(props: EditorDocumentHostProps): ReactNode {
  const { document, environment, loading, error, documentPersistence, viewerExtensionAdapter } = props;
  const { t } = useLocalization();
  const { viewer, format, resolvedExtension } = resolveEditorViewer(document);
  // Starts loading the viewer's code while the document is still being read, so that the two waits
  // overlap instead of adding up.
  useEffect(() => {
    if (loading) preloadPresetViewer(viewer).catch(() => {}); // whoever shows it hears of it
  }, [loading, viewer]);

  // This return comes before the size, loading and error checks, so those apply to preset viewers
  // alone. Hooks have to stay above it, because React needs the same hooks in each render.
  const external = viewerExtensionAdapter && renderExternalViewer(document, viewerExtensionAdapter);
  if (external) return external;

  // Content that is null or undefined becomes an empty string for the viewer. `isUnread` below
  // looks at the original value, so an empty file still counts as read.
  const content = document.content ?? '';
  const { maxSourceBytes } = viewer.resourcePolicy;
  const readsText = viewer.source === 'content' || viewer.source === 'content-and-resource';
  const unavailable = (message: string): ReactNode => (
    <EditorUnavailableState
      message={message}
      documentPath={document.path}
      openExternalFile={environment.openExternalFile}
    />
  );
  // The limit counts UTF-8 bytes, not string length: "é" as a single character has length 1 but
  // takes 2 bytes. Viewers that draw from the resource alone skip this check.
  if (readsText && exceedsUtf8ByteLimit(content, maxSourceBytes)) {
    return unavailable(t('editor.unavailable.resourceLimit', { limit: formatByteLimit(maxSourceBytes) }));
  }
  // The states below apply only while no text is held. Once there is content, a reload or an error
  // leaves the viewer in place, and it learns of both through its context.
  const isUnread = typeof document.content !== 'string';
  if (isUnread && loading) {
    return (
      <DocumentSurfacePending label={t('editor.loadingFile')}>
        {props.loadingIndicator}
      </DocumentSurfacePending>
    );
  }
  // Asked before the general error, so a file that is gone is reported as missing even if reading
  // it also failed. No `openExternalFile` is passed here, unlike in `unavailable`.
  if (isUnread && props.isGone) {
    const message = t('editor.unavailable.missing', { name: bidiIsolate(document.name) });
    return <EditorUnavailableState message={message} documentPath={document.path} />;
  }
  if (isUnread && error !== null) return unavailable(explainFailure(error, t));
  // Null and undefined differ here: null is reported as not being text, while undefined goes on to
  // the viewer with an empty string. A viewer that reads no text passes with either.
  if (isUnread && readsText && document.content === null) return unavailable(t('editor.unavailable.notText'));

  const persistenceAvailable = documentPersistence !== null;
  const access = resolveEditorAccess({ viewer, document, format, persistenceAvailable });
  const canEdit = access.kind === 'editable';
  // The source view is hidden when the host asks for it, and also unless the viewer's policy sets
  // `sourceToggle` to exactly true. A viewer without a policy therefore has it hidden.
  const shown = (
    <PresetViewerRenderer
      viewer={viewer}
      loadingIndicator={props.loadingIndicator}
      context={{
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
        inputGeneration: props.inputGeneration,
        canEdit,
        hideSourceView: props.hideSourceView || viewer.providerPolicy?.sourceToggle !== true,
        environment,
      }}
    />
  );
  const { showSaveStatus } =
    environment.editorInteractionPreferences ?? DEFAULT_EDITOR_INTERACTION_PREFERENCES;
  // Find surrounds both branches, so it is there for documents that are read-only too. A change of
  // `canEdit` puts a different component at this place, which makes React mount the viewer anew.
  return (
    <EditorFindHost documentId={document.path}>
      {canEdit && documentPersistence ? (
        <DocumentSessionBoundary
          documentId={document.path}
          initialContent={content}
          initialVersion={document.version ?? null}
          saveMode={props.saveMode}
          persistence={documentPersistence}
          onPersisted={props.onDocumentPersisted}
          showSaveStatus={showSaveStatus}
        >
          {shown}
        </DocumentSessionBoundary>
      ) : (
        shown
      )}
    </EditorFindHost>
  );
}
