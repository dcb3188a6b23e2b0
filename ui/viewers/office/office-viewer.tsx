/*
 * Shows the preview of an office file and keeps it current while the file changes.
 * useOfficePreview runs the load and holds its last outcome; OfficeViewer chooses between an
 * error, a pending state and the content; OfficePreviewContent picks the component for the kind.
 * For Word files the chosen zoom goes down to the preview, and the scale it reports comes back up
 * to the zoom controls.
 */
import { useEffect, useRef, useState, type ReactNode } from 'react';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { failureOf, type Failure } from '#shared/coded-error.ts';
import { useEditorTaskController } from '../../documents/open-document-context.tsx';
import { lazyComponent } from '../../kit/lazy-component.tsx';
import { DocumentSurfacePending } from '../surface/document-surface-pending.tsx';
import { EditorUnavailableState } from '../surface/editor-unavailable-state.tsx';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';
import { useViewerServices } from '../viewer-services.tsx';
import { EditorActions } from './editor-actions.tsx';
import { formatOfficeUnsupported, loadOfficePreview, type OfficePreviewResult } from './load-preview.ts';
import './office-viewer.css';
import { OpenDocumentPage } from './open-document-page.tsx';
import { WordZoomControls } from './word/word-zoom-controls.tsx';
import type { WordPreviewZoom } from './word/word-zoom.ts';

const WordDocumentPreview = lazyComponent(
  async () => (await import('./word/word-preview.tsx')).WordDocumentPreview,
);
/**
 * Has a name of its own because the viewer also calls it ahead of time. Both calls share one
 * module, since a repeated import gives the one already loaded.
 */
const loadSlides = async () => (await import('./slides/slides-preview.tsx')).PptxPresentationPreview;
const PptxPresentationPreview = lazyComponent(loadSlides);
const WorkbookPreview = lazyComponent(
  async () => (await import('./workbook/workbook-preview.tsx')).WorkbookPreview,
);

/** Shows documents, workbooks and presentations of office programs, to read. */
export default function OfficeViewer(context: PresetViewerRenderContext): ReactNode {
  const {
    document,
    resolvedExtension,
    fileUrl = null,
    fileUrlLoading,
    fileUrlError,
    openExternalFile,
  } = context;
  const { t } = useLocalization();
  // Without a resolved extension the last ending of the name is used: Report.final.DOCX gives
  // docx. The tables in load-preview.ts need the small letters.
  const extension = resolvedExtension ?? /\.([^.]+)$/.exec(document.name)?.[1]?.toLowerCase() ?? '';
  const state = useOfficePreview(context, extension);
  useEffect(() => {
    // It comes while the file is read and checked.
    if (extension === 'pptx' || extension === 'ppsx') void loadSlides();
  }, [extension]);
  // What the reader chose, whereas the scale below is what the drawn pages report. The controls
  // need both, so they wait for the first report.
  const [zoom, setZoom] = useState<WordPreviewZoom>('fit');
  const [scale, setScale] = useState<number | null>(null);
  const unavailable = (message: string): ReactNode => (
    <EditorUnavailableState
      message={message}
      documentPath={document.path}
      openExternalFile={openExternalFile}
    />
  );

  // The order matters. Trouble with the address comes before any loaded state, and a null address
  // counts as missing only once it is no longer loading. Until then the state is null and the
  // pending surface shows.
  function draw(): ReactNode {
    if (fileUrlError) return unavailable(explainFailure(fileUrlError, t));
    if (fileUrl === null && !fileUrlLoading) return unavailable(t('editor.office.resourceUnavailable'));
    if (state === null) return <DocumentSurfacePending label={t('editor.preview.loading')} />;
    // Only a load that threw has no kind. Refusals such as 'password' do have one and are
    // explained by OfficePreviewContent.
    if (!('kind' in state)) return unavailable(explainFailure(state.failure, t));
    return (
      <OfficePreviewContent
        context={context}
        result={state}
        unavailable={unavailable}
        extension={extension}
        zoom={zoom}
        onScaleChange={setScale}
      />
    );
  }
  const isWord = state !== null && 'kind' in state && state.kind === 'word';
  return (
    <div className="office-preview">
      {draw()}
      <EditorActions actions={context.officeEditorActions ?? []}>
        {isWord && scale !== null && <WordZoomControls zoom={zoom} scale={scale} onZoom={setZoom} />}
      </EditorActions>
    </div>
  );
}

type PreviewState = OfficePreviewResult | { readonly failure: Failure };

/** Other programs need a moment to save. What is read meanwhile makes no sense, and must not take the reader's place. */
const HALF_WRITTEN_MS = 2000;

/** Null until there is something to show. A newer file takes its place when it has been read. */
function useOfficePreview(
  { document: { path, name }, fileUrl = null, resourcePolicy: { maxSourceBytes } }: PresetViewerRenderContext,
  extension: string,
): PreviewState | null {
  const { convertOfficeDocument: convert } = useViewerServices();
  const { locale } = useLocalization();
  const createController = useEditorTaskController();
  const [state, setState] = useState<PreviewState | null>(null);
  // Whether a readable preview is on screen. It is a ref because show has to read the present
  // value across effect runs, and changing it needs no new drawing.
  const isShown = useRef(false);
  useEffect(() => {
    // The state is left alone, so what was shown stays while a new address is awaited.
    if (fileUrl === null) return;
    const request = createController();
    const { signal } = request;
    // Readable results are shown at once. A failure that would replace a readable preview waits
    // two seconds first: if a half-saved workbook fails and a new address arrives within that
    // time, the cleanup aborts this run and the failure is never shown. If none arrives, it is.
    const show = async (next: PreviewState): Promise<void> => {
      const isReadable = 'kind' in next && next.kind !== 'unsupported';
      if (!isReadable && isShown.current)
        await new Promise((resolve) => setTimeout(resolve, HALF_WRITTEN_MS));
      // Has to come after the wait, as the abort may happen during it. It also drops the failures
      // that the abort itself causes, which the catch below turns into ordinary states.
      if (signal.aborted) return;
      isShown.current = isReadable;
      setState(next);
    };
    void loadOfficePreview({ path, name, extension, fileUrl, maxSourceBytes, convert, locale, signal })
      .catch((error: unknown) => ({ failure: failureOf(error) }))
      .then(show);
    // Runs when any input changes and when the view closes, so an older load can't overwrite a
    // newer one.
    return () => request.abort();
  }, [createController, convert, path, name, extension, fileUrl, maxSourceBytes, locale]);
  return state;
}

interface OfficePreviewContentProps {
  readonly context: PresetViewerRenderContext;
  readonly result: OfficePreviewResult;
  readonly extension: string;
  readonly unavailable: (message: string) => ReactNode;
  readonly zoom: WordPreviewZoom;
  /** Null while no pages are shown. */
  readonly onScaleChange: (scale: number | null) => void;
}

/**
 * Expects a result that has a kind; thrown failures are handled before it is drawn.
 */
function OfficePreviewContent({
  context,
  result,
  extension,
  unavailable,
  zoom,
  onScaleChange,
}: OfficePreviewContentProps): ReactNode {
  const { t } = useLocalization();
  switch (result.kind) {
    case 'opendocument':
      // The spread hands over the title, the lines and whether they were cut off.
      return <OpenDocumentPage {...result} />;
    case 'unsupported':
      return unavailable(formatOfficeUnsupported(result, extension, t));
    case 'presentation':
      return (
        <PptxPresentationPreview
          presentation={result}
          openExternalUrl={context.markdownEnvironment?.linkCommands.openExternalUrl}
          unavailable={unavailable}
        />
      );
    case 'word':
      return (
        <WordDocumentPreview
          bytes={result.bytes}
          zoom={zoom}
          onScaleChange={onScaleChange}
          openExternalUrl={context.markdownEnvironment?.linkCommands.openExternalUrl}
          unavailable={unavailable}
        />
      );
    case 'spreadsheet':
      // The key gives another document a fresh component, while a new version of the same file
      // keeps the component and its state.
      return <WorkbookPreview key={context.document.path} workbook={result.workbook} />;
  }
}
