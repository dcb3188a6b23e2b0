/*
 * Holds the states that the viewers of pictures, PDFs, sound and films share. One component
 * decides from the address, its loading and its error whether to draw the file, a placeholder or
 * an explanation. The other wraps an element that loads the file itself, and hands it callbacks
 * with which it reports that it is ready, has failed or can't be seen. The viewers nest the second
 * in the first; the PDF viewer uses the first alone.
 */
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { DocumentSurfacePending } from '../surface/document-surface-pending.tsx';
import { EditorUnavailableState } from '../surface/editor-unavailable-state.tsx';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';
import './media.css';

export type ResourceKind = 'image' | 'pdf' | 'audio' | 'video';

/** What a viewer of a file needs that the browser itself can show. */
export type ResourceViewerProps = Pick<
  PresetViewerRenderContext,
  'document' | 'fileUrl' | 'fileUrlLoading' | 'fileUrlError' | 'openExternalFile'
>;

interface ResourcePreviewStateProps extends ResourceViewerProps {
  readonly kind: ResourceKind;
  /** Draws the file that the address leads to. */
  readonly children: (fileUrl: string) => ReactNode;
}

/** The file as soon as it has an address, and until then why not. */
export function ResourcePreviewState({
  kind,
  document,
  fileUrl,
  fileUrlLoading,
  fileUrlError,
  openExternalFile,
  children,
}: ResourcePreviewStateProps): ReactNode {
  const { t } = useLocalization();
  const kindName = t(`editor.resource.kind.${kind}`);
  // An error outranks an address, so a file isn't drawn while one is reported.
  if (fileUrlError) {
    const detail = bidiIsolate(explainFailure(fileUrlError, t));
    const message = t('editor.resource.loadFailed', { kind: kindName, detail });
    return (
      <EditorUnavailableState
        message={message}
        documentPath={document.path}
        openExternalFile={openExternalFile}
      />
    );
  }
  // An address outranks loading: the present file stays while another address is on its way. A
  // caller that wants the placeholder instead passes null meanwhile, as the PDF viewer does.
  if (fileUrl) return children(fileUrl);
  if (fileUrlLoading) return <DocumentSurfacePending label={t('editor.preview.loading')} />;
  // No error, no address and nothing under way: there is nothing left to wait for.
  return <ResourceUnavailable kind={kind} document={document} openExternalFile={openExternalFile} />;
}

interface ResourceUnavailableProps extends Pick<ResourceViewerProps, 'document' | 'openExternalFile'> {
  readonly kind: ResourceKind;
}

/** Another program may know what the browser does not. */
function ResourceUnavailable({ kind, document, openExternalFile }: ResourceUnavailableProps): ReactNode {
  const { t } = useLocalization();
  return (
    <EditorUnavailableState
      message={t('editor.resource.unavailable', { kind: t(`editor.resource.kind.${kind}`) })}
      documentPath={document.path}
      openExternalFile={openExternalFile}
    />
  );
}

interface MediaSurfaceProps extends ResourceUnavailableProps {
  readonly fileUrl: string;
  readonly children: (report: MediaReport) => ReactNode;
}

export interface MediaReport {
  readonly isReady: boolean;
  readonly onReady: () => void;
  readonly onFailure: () => void;
  /** It plays, but nothing of it can be seen. */
  readonly onUnseen: () => void;
}

/** Around an element that loads the file itself. Another address begins anew. */
export function MediaSurface({ kind, document, openExternalFile, fileUrl, children }: MediaSurfaceProps) {
  const { t } = useLocalization();
  // The three states hold the address they were reported for, not a flag. When fileUrl changes,
  // none of them matches any more in that same render, so no effect has to reset them.
  const [readyUrl, setReadyUrl] = useState<string | null>(null);
  const [failedUrl, setFailedUrl] = useState<string | null>(null);
  const [unseenUrl, setUnseenUrl] = useState<string | null>(null);
  const unavailable = (
    <ResourceUnavailable kind={kind} document={document} openExternalFile={openExternalFile} />
  );
  // Failure outranks readiness and takes the children out of the page, the loading element with
  // them.
  if (failedUrl === fileUrl) return unavailable;
  const isReady = readyUrl === fileUrl;
  return (
    <div
      className="media-preview"
      data-mv-scrollbar="content"
      data-preview-state={isReady ? 'ready' : 'loading'}
      aria-busy={!isReady}
    >
      {kind === 'image' && !isReady && <DocumentSurfacePending label={t('editor.preview.loading')} />}
      {children({
        isReady,
        // Each callback keeps the address of the render that made it, so a late report from an
        // earlier element doesn't mark the new file.
        onReady: () => setReadyUrl(fileUrl),
        onFailure: () => setFailedUrl(fileUrl),
        // Unlike a failure this leaves the player in place, and the explanation appears after it.
        onUnseen: () => setUnseenUrl(fileUrl),
      })}
      {unseenUrl === fileUrl && unavailable}
    </div>
  );
}
