/*
 * Embeds a PDF in a frame and covers it until the browser's viewer has started. The outer
 * component waits for an address, offers a reload in the pane's menu and counts attempts; the
 * count is part of the inner component's key, so a retry throws away all state of the last try.
 * The inner one goes from checking to loading to embedded, or to failed from either of the first
 * two. Messages from the viewer tell of its start, the page being read, a filled-in form and a
 * wish to reload.
 */
import { useCallback, useEffect, useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { codeOf } from '#shared/coded-error.ts';
import { useOpenDocument } from '../../documents/open-document-context.tsx';
import { Button } from '../../kit/controls/button.tsx';
import { useEditorPaneMenuContributionPublisher } from '../pane-menu/editor-pane-menu-contribution.tsx';
import { DocumentSurfacePending } from '../surface/document-surface-pending.tsx';
import { EditorUnavailableState } from '../surface/editor-unavailable-state.tsx';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';
import { configurePdfViewerUrl, preflightPdfResource } from './preflight-pdf.ts';
import { ResourcePreviewState, type ResourceViewerProps } from './resource-preview-state.tsx';

type PdfViewerProps = ResourceViewerProps & Pick<PresetViewerRenderContext, 'workspaceId' | 'resourcePolicy'>;

/** A PDF in the browser's own viewer. */
export function PdfViewer({ workspaceId, resourcePolicy, ...props }: PdfViewerProps): ReactNode {
  const { document, fileUrl, fileUrlLoading } = props;
  const { maxSourceBytes } = resourcePolicy;
  const { t } = useLocalization();
  const publish = useEditorPaneMenuContributionPublisher();
  const [attempt, setAttempt] = useState(0);
  // The updater form lets the callback stay the same across renders, so the effects that depend on
  // it don't run again for its sake.
  const retry = useCallback(() => setAttempt((number) => number + 1), []);
  const label = t('editor.app.reload');
  const canReload = Boolean(fileUrl) && !fileUrlLoading;

  useLayoutEffect(() => {
    publish?.({
      documentId: document.path,
      viewItems: [{ kind: 'command', id: 'pdf-reload', label, disabled: !canReload, run: retry }],
    });
    // Taking the entry back on every change and on unmount keeps a command of an earlier document
    // out of the menu.
    return () => publish?.(null);
  }, [publish, document.path, label, canReload, retry]);

  return (
    <ResourcePreviewState {...props} kind="pdf" fileUrl={fileUrlLoading ? null : fileUrl}>
      {(address) => (
        <PdfPreviewSurface
          key={JSON.stringify([workspaceId, document.path, address, maxSourceBytes, attempt])}
          {...props}
          address={address}
          maxBytes={maxSourceBytes}
          onRetry={retry}
        />
      )}
    </ResourcePreviewState>
  );
}

const PDF_ATTACHMENT_TIMEOUT_MS = 15_000;
/** Not every browser may tell that its viewer has started: after this time the document shows all the same. */
const LONGEST_START_MS = 5_000;

/**
 * Becomes one policy string, beginning "camera 'none'; microphone 'none'", that denies these
 * features to the frame.
 */
const FRAME_PERMISSIONS = [
  'camera',
  'microphone',
  'geolocation',
  'clipboard-read',
  'clipboard-write',
  'fullscreen',
]
  .map((feature) => `${feature} 'none'`)
  .join('; ');

interface PdfPreviewSurfaceProps extends Pick<ResourceViewerProps, 'document' | 'openExternalFile'> {
  readonly address: string;
  readonly maxBytes: number;
  readonly onRetry: () => void;
}

/** Whoever comes back to a document, or has it made anew, goes on reading there. */
const READ_PAGE = 'pdf:page';

/**
 * The frame is in the page from loading on; embedded means that both checks have passed, not yet
 * that the viewer has started.
 */
type Phase = 'checking' | 'loading' | 'embedded' | 'failed';
type FailureReason = 'resource' | 'limit' | 'timeout';

/** One try to show the document. */
function PdfPreviewSurface({
  document,
  address,
  maxBytes,
  openExternalFile,
  onRetry,
}: PdfPreviewSurfaceProps): ReactNode {
  const { t } = useLocalization();
  const [phase, setPhase] = useState<Phase>('checking');
  const [reason, setReason] = useState<FailureReason>('resource');
  // Resolved by the frame's load event and awaited in the effect below. Keeping it in state gives
  // both the same promise across renders.
  const [frame] = useState(() => Promise.withResolvers<void>());
  const [hasStarted, setHasStarted] = useState(false);
  const [isFilledIn, setIsFilledIn] = useState(false);

  const viewStates = useOpenDocument()?.viewStates;
  // Read once per try: the page is part of the frame's address, so following the reported pages
  // would change that address while someone reads.
  const [firstPage] = useState(() => (viewStates?.get(READ_PAGE) as number | undefined) ?? 1);
  const element = useRef<HTMLIFrameElement>(null);
  useEffect(() => {
    // The browser's viewer starts only after its frame has loaded, and is dark until then.
    const listen = ({
      data,
      source,
    }: MessageEvent<{ readonly marrovekPdfViewer?: unknown } | null>): void => {
      // The viewer's window sits one level inside our frame, so the sender's parent must be that
      // frame's window. Messages from other windows, or from another PDF's frame, are ignored.
      const isOwn = (source as Window | null)?.parent === element.current?.contentWindow;
      const report = isOwn ? data?.marrovekPdfViewer : null;
      if (report === 'started') setHasStarted(true);
      if (report === 'reload') onRetry();
      if (report === 'form') setIsFilledIn(true);
      // A number is the page being read; the next try starts from it.
      if (typeof report === 'number') viewStates?.set(READ_PAGE, report);
    };
    addEventListener('message', listen);
    return () => removeEventListener('message', listen);
  }, [onRetry, viewStates]);
  useEffect(() => {
    if (phase !== 'embedded') return;
    // The last argument is what the timer passes to the setter, so this sets hasStarted to true.
    const timer = setTimeout(setHasStarted, LONGEST_START_MS, true);
    return () => clearTimeout(timer);
  }, [phase]);
  useEffect(() => {
    // The browser's search begins where the focus is.
    const focusFrame = ({ key, ctrlKey, metaKey, defaultPrevented }: KeyboardEvent): void => {
      if ((ctrlKey || metaKey) && key.toLowerCase() === 'f' && !defaultPrevented) element.current?.focus();
    };
    addEventListener('keydown', focusFrame);
    return () => removeEventListener('keydown', focusFrame);
  }, []);

  // One timer spans the whole try, both checks and the loading of the frame. Unmounting or changed
  // input aborts the requests and stops it.
  useEffect(() => {
    const tried = new AbortController();
    const { signal } = tried;
    const fail = (why: FailureReason): void => {
      // The first failure wins. It aborts the signal, so the rejection that the abort itself
      // causes in a pending check can't replace the reason; after a cleanup nothing is reported
      // either.
      if (signal.aborted) return;
      tried.abort();
      clearTimeout(timer);
      setReason(why);
      setPhase('failed');
    };
    const timer = setTimeout(fail, PDF_ATTACHMENT_TIMEOUT_MS, 'timeout');
    const check = () => preflightPdfResource(address, maxBytes, signal);
    async function attach(): Promise<void> {
      await check();
      // This must come before the wait: the frame is rendered only from this phase on, and without
      // it there would be no load event to resolve the promise.
      setPhase('loading');
      await frame.promise;
      await check(); // an error page has loaded just as well
      await new Promise(requestAnimationFrame);
      // The timeout or an unmount may have come during the wait for the animation frame, which
      // doesn't heed the signal.
      if (signal.aborted) return;
      clearTimeout(timer);
      setPhase('embedded');
    }
    attach().catch((error: unknown) => fail(codeOf(error) === 'limit' ? 'limit' : 'resource'));
    return () => {
      clearTimeout(timer);
      tried.abort();
    };
  }, [address, maxBytes, frame]);

  if (phase === 'failed') {
    // A limit of 52,428,800 bytes reads as "50 MiB".
    const limit = `${Math.round(maxBytes / 1024 ** 2)} MiB`;
    // Functions, so that only the message for the actual reason is translated.
    const message = {
      limit: () => t('editor.unavailable.resourceLimit', { limit }),
      timeout: () => t('editor.pdf.timeout'),
      resource: () => t('editor.resource.unavailable', { kind: t('editor.resource.kind.pdf') }),
    }[reason]();
    return (
      <div className="pdf-preview" data-pdf-failure={reason}>
        <EditorUnavailableState
          message={message}
          documentPath={document.path}
          openExternalFile={openExternalFile}
          onRetry={onRetry}
        />
      </div>
    );
  }
  // An embedded document stays covered until the viewer reports its start or the timer stands in
  // for that report.
  const isPending = phase !== 'embedded' || !hasStarted;
  return (
    <div
      className="pdf-preview"
      data-preview-state={phase}
      data-pdf-parse-state="unknown" // only the browser's viewer learns it
      data-document-surface-ready={phase === 'embedded'}
      aria-busy={isPending}
    >
      {phase !== 'checking' && (
        // oxlint-disable-next-line react/iframe-missing-sandbox -- the browser's viewer doesn't start in a sandbox
        <iframe
          ref={element}
          data-searched-by-browser
          name="marrovek-pdf-preview"
          title={document.name}
          src={configurePdfViewerUrl(address, firstPage)}
          referrerPolicy="no-referrer"
          allow={FRAME_PERMISSIONS}
          onLoad={() => frame.resolve()}
        />
      )}
      {isFilledIn && (
        <output className="editor-notice">
          <span>{t('editor.pdf.form')}</span>
          {openExternalFile && (
            <Button data-mv-interaction="navigation" onClick={() => void openExternalFile(document.path)}>
              {t('editor.openDefaultApp')}
            </Button>
          )}
        </output>
      )}
      {isPending && <DocumentSurfacePending label={t('editor.preview.loading')} />}
    </div>
  );
}
