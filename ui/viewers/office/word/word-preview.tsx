/*
 * Draws the bytes of a Word document to pages and shows them in a scrolling pane, with a waiting
 * label before the first result and a message in their place on failure. A layout effect first
 * creates the surface and keeps it in `pages`; the zoom effect and the drawing effect then work
 * through that ref. Drawing ends in `state`, which decides what is rendered and when the reading
 * place is restored.
 */
import { useEffect, useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { failureOf, type Failure } from '#shared/coded-error.ts';
import { useOpenDocument } from '../../../documents/open-document-context.tsx';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import { DocumentSurfacePending } from '../../surface/document-surface-pending.tsx';
import { ensureOfficeFontCompatibilityStyles } from '../fonts.ts';
import { renderWordPages } from './render-word.ts';
import { showWordPages, type ShownWordPages } from './show-word-pages.ts';
import './word-preview.css';
import type { WordPreviewZoom } from './word-zoom.ts';

interface WordDocumentPreviewProps {
  /** Of a document that has been checked. */
  readonly bytes: ArrayBuffer;
  readonly zoom: WordPreviewZoom;
  /** Null while there are no pages. */
  readonly onScaleChange: (scale: number | null) => void;
  readonly openExternalUrl?: ((href: string) => void | Promise<void>) | undefined;
  /** Stands in the place of pages that can't be drawn. */
  readonly unavailable: (message: string) => ReactNode;
}

/** Which part of the pages is above the window, for whoever comes back to the document. */
const READ_SHARE = 'word:read';

/** The pages of a Word document, to read. Those of newer bytes take their place when they have been drawn. */
export function WordDocumentPreview(props: WordDocumentPreviewProps): ReactNode {
  const { bytes, zoom, openExternalUrl, unavailable } = props;
  const { t } = useLocalization();
  const host = useRef<HTMLDivElement>(null);
  const pages = useRef<ShownWordPages>(null);
  const [state, setState] = useState<'loading' | 'ready' | Failure>('loading');
  const [linkFailure, setLinkFailure] = useState<Failure | null>(null);

  const onScaleChange = useStableEventCallback(props.onScaleChange);
  const openHref = useStableEventCallback((href: string) => {
    setLinkFailure(null);
    // Promise.try turns a throw from the handler into a rejection, so both kinds of failure end in
    // the alert. Without a handler nothing is opened and nothing is reported.
    Promise.try(() => openExternalUrl?.(href)).catch((error: unknown) => setLinkFailure(failureOf(error)));
  });
  useLayoutEffect(() => {
    const shown = showWordPages(host.current!, { onScale: onScaleChange, openHref });
    pages.current = shown;
    return () => shown.dispose();
  }, [onScaleChange, openHref]);
  // Has to stay below the effect that fills `pages`, as the layout effects of a component run in
  // the order they are written.
  useLayoutEffect(() => pages.current!.setZoom(zoom), [zoom]);
  const viewStates = useOpenDocument()?.viewStates;
  useLayoutEffect(() => {
    const scroller = host.current!.parentElement!;
    const share = viewStates?.get(READ_SHARE) as number | undefined;
    // The place is kept as a share of the whole height, so it still fits when that height differs:
    // 0.25 of 4000 pixels gives 1000. It waits for 'ready' because the pages make up the height.
    if (state === 'ready' && share !== undefined) scroller.scrollTop = share * scroller.scrollHeight;
  }, [state, viewStates]);

  useEffect(() => {
    // Each run has its own signal, which the cleanup aborts when the bytes change or the component
    // goes.
    const run = new AbortController();
    ensureOfficeFontCompatibilityStyles();
    const draw = async (): Promise<void> => {
      const drawn = await renderWordPages(bytes, run.signal);
      // Drawing may finish although the run was aborted; older pages must not replace newer ones.
      run.signal.throwIfAborted();
      await pages.current!.replace(drawn, run.signal);
    };
    draw().then(
      () => {
        // For newer bytes `state` is not put back to 'loading', so pages already shown stay
        // visible while the next are drawn.
        if (!run.signal.aborted) setState('ready');
      },
      (error: unknown) => {
        // An aborted run may reject too, which is no failure of the document.
        if (run.signal.aborted) return;
        onScaleChange(null);
        setState(failureOf(error));
      },
    );
    return () => run.abort();
  }, [bytes, onScaleChange]);

  const failure = typeof state === 'object' ? state : null;
  return (
    <>
      {failure &&
        unavailable(t('editor.office.docxFailed', { detail: bidiIsolate(explainFailure(failure, t)) }))}
      {state === 'loading' && <DocumentSurfacePending label={t('editor.office.renderingWord')} />}
      {linkFailure && (
        <p className="office-link-failure" role="alert" dir="auto">
          {explainFailure(linkFailure, t)}
        </p>
      )}
      <div
        className="office-document-preview office-document-preview--docx"
        data-mv-scrollbar="content"
        data-searched-by-browser
        hidden={failure !== null}
        onScroll={({ currentTarget: { scrollTop, scrollHeight } }) =>
          viewStates?.set(READ_SHARE, scrollTop / scrollHeight)
        }
      >
        <div ref={host} className="office-docx-host" />
      </div>
    </>
  );
}
