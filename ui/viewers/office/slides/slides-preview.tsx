/*
 * Shows a checked presentation as one fitted slide beside a rail of thumbnails. If the deck can't
 * be opened, it falls back to the bare text, and then to what the caller supplies, with both
 * failures explained. A hook keeps the latest finished result, which decides between these views.
 * The chosen slide number lives at the top and goes down to the rail, the stage and the links
 * inside a slide, which change it through the same setter.
 */
import { useEffect, useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { failureOf, type Failure } from '#shared/coded-error.ts';
import { useRetainedEditorViewState } from '../../../documents/models/use-retained-editor-view-state.ts';
import { useEditorTaskController } from '../../../documents/open-document-context.tsx';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import { DocumentSurfacePending } from '../../surface/document-surface-pending.tsx';
import { ensureOfficeFontCompatibilityStyles } from '../fonts.ts';
import { readPresentationText, type CheckedPresentation } from '../load-preview.ts';
import type { PresentationText } from '../read-slide-texts.ts';
import { createFrameQueue } from './frame-queue.ts';
import { openDeck, type Deck, type SlideLinks } from './open-deck.ts';
import { PptxThumbnail } from './pptx-thumbnail.tsx';
import { SlideRail, SlideStage } from './slide-navigation.tsx';
import { getPresentationFitZoomPercent, settlePresentationFonts } from './slide-steps.ts';
import { PresentationTextPreview } from './slide-text-preview.tsx';
import './slides-preview.css';

interface PptxPresentationPreviewProps {
  readonly presentation: CheckedPresentation;
  readonly openExternalUrl?: ((href: string) => void | Promise<void>) | undefined;
  /** Stands in the place of slides of which not even the text can be read. */
  readonly unavailable: (message: string) => ReactNode;
}

/** A presentation, to read: one slide at a time beside small pictures of all. A newer file shows the same slide. */
export function PptxPresentationPreview({
  presentation,
  openExternalUrl,
  unavailable,
}: PptxPresentationPreviewProps): ReactNode {
  const { t } = useLocalization();
  const opened = useOpenedPresentation(presentation);
  const [wantedSlide, setWantedSlide] = useRetainedEditorViewState('slides:active', 0);
  if (!opened) return <DocumentSurfacePending label={t('editor.office.renderingPresentation')} />;
  if ('deck' in opened) {
    const { deck } = opened;
    // A newer file may have fewer slides: index 9 wanted in a deck of 4 gives min(9, 3) = 3. In an
    // empty deck min(0, -1) is -1, which max lifts to 0. The wanted number itself stays, so a
    // longer file can show it again.
    const activeSlide = Math.max(0, Math.min(wantedSlide, deck.slideCount - 1));
    return <Slides {...{ deck, activeSlide, openExternalUrl }} onSelect={setWantedSlide} />;
  }
  const detail = bidiIsolate(explainFailure(opened.failure, t));
  if ('text' in opened) {
    return <PresentationTextPreview {...opened.text} reason={t('editor.office.pptxFallback', { detail })} />;
  }
  const fallbackDetail = bidiIsolate(explainFailure(opened.textFailure, t));
  return unavailable(t('editor.office.pptxFailed', { renderDetail: detail, fallbackDetail }));
}

type OpenedPresentation =
  | { readonly deck: Deck }
  | { readonly failure: Failure; readonly text: PresentationText }
  | { readonly failure: Failure; readonly textFailure: Failure };

/** Null until there is something to show. A newer file takes its place when it is ready. */
function useOpenedPresentation(presentation: CheckedPresentation): OpenedPresentation | null {
  const createController = useEditorTaskController();
  const [opened, setOpened] = useState<OpenedPresentation | null>(null);
  // The state isn't cleared when a new file comes, so the old slides stay visible while it opens.
  // The abort on cleanup makes a slow older run drop its result instead of replacing a newer one.
  useEffect(() => {
    const run = createController();
    void openPresentation(presentation, run.signal).then((result) => {
      if (!run.signal.aborted) setOpened(result);
    });
    return () => run.abort();
  }, [createController, presentation]);
  // The deck in the state belongs to this effect, which closes it once another result has taken
  // its place or the view goes away. `FittedSlide` releases its drawings in the cleanup of a
  // layout effect, which runs before this one.
  useEffect(() => {
    if (opened && 'deck' in opened) return () => opened.deck.close();
  }, [opened]);
  return opened;
}

/**
 * Turns the failures of both attempts into values, so that the first can still be told beside the
 * text.
 */
async function openPresentation(
  presentation: CheckedPresentation,
  signal: AbortSignal,
): Promise<OpenedPresentation> {
  ensureOfficeFontCompatibilityStyles();
  try {
    return { deck: await openDeck(presentation) };
  } catch (error) {
    const failure = failureOf(error);
    try {
      // The reader takes what it is given.
      return { failure, text: await readPresentationText(presentation.bytes.slice(0), signal) };
    } catch (textError) {
      return { failure, textFailure: failureOf(textError) };
    }
  }
}

interface SlidesProps extends Pick<PptxPresentationPreviewProps, 'openExternalUrl'> {
  readonly deck: Deck;
  readonly activeSlide: number;
  readonly onSelect: (slide: number) => void;
}

function Slides({ deck, activeSlide, openExternalUrl, onSelect }: SlidesProps): ReactNode {
  const { t } = useLocalization();
  const selection = { activeSlide, slideCount: deck.slideCount, onSelect };
  // Passed as an initializer, not called on each render: the thumbnails share one queue, also
  // after a newer deck has arrived.
  const [enqueue] = useState(createFrameQueue);
  const [linkFailure, setLinkFailure] = useState<Failure | null>(null);
  // A dependency of the drawing effect in `FittedSlide`: with a new function on each render, a
  // mere link failure would draw the slide again.
  const openHref = useStableEventCallback((href: string) => {
    setLinkFailure(null);
    // `Promise.try` brings a synchronous throw and a rejected promise to the same `catch`. Without
    // `openExternalUrl` the call yields undefined and nothing opens.
    Promise.try(() => openExternalUrl?.(href)).catch((error: unknown) => setLinkFailure(failureOf(error)));
  });
  return (
    <div className="office-slides">
      <SlideRail {...selection}>
        {(slide) => <PptxThumbnail deck={deck} slide={slide} enqueue={enqueue} />}
      </SlideRail>
      <SlideStage {...selection}>
        {linkFailure && (
          <p className="office-slide-note" role="alert" dir="auto">
            {explainFailure(linkFailure, t)}
          </p>
        )}
        {deck.slideCount === 0 ? (
          <p className="office-slide-note">{t('editor.office.emptyPresentation')}</p>
        ) : (
          <FittedSlide deck={deck} slide={activeSlide} showSlide={onSelect} openHref={openHref} />
        )}
      </SlideStage>
    </div>
  );
}

interface FittedSlideProps extends SlideLinks {
  readonly deck: Deck;
  readonly slide: number;
}

/** As large as its place allows. */
function FittedSlide({ deck, slide, showSlide, openHref }: FittedSlideProps): ReactNode {
  const { t } = useLocalization();
  const room = useRef<HTMLDivElement>(null);
  const place = useRef<HTMLDivElement>(null);
  const [failure, setFailure] = useState<Failure | null>(null);

  useLayoutEffect(() => {
    const { width, height } = deck;
    const fit = (): void => {
      // Measures the room, not the slide's own box, whose size is set below and would feed back
      // into the result.
      const { clientWidth, clientHeight } = room.current!;
      const percent = getPresentationFitZoomPercent(clientWidth, clientHeight, width, height);
      if (percent === null) return;
      const { style } = place.current!;
      // A slide of 960 by 540 at 50 percent gets the scale 0.5 and a box of 480 by 270 pixels.
      style.setProperty('--office-slide-scale', `${percent / 100}`);
      style.width = `${(width * percent) / 100}px`;
      style.height = `${(height * percent) / 100}px`;
    };
    fit();
    const observer = new ResizeObserver(fit);
    observer.observe(room.current!);
    return () => observer.disconnect();
  }, [deck]);

  useLayoutEffect(() => {
    const run = new AbortController();
    // Collects the release of each successful drawing, since one run may draw twice; the cleanup
    // then releases both.
    const drawn = new DisposableStack();
    const draw = (): void => {
      try {
        const { element, dispose } = deck.drawSlide(slide, { showSlide, openHref });
        drawn.defer(dispose);
        place.current!.replaceChildren(element);
        setFailure(null);
      } catch (error) {
        // Otherwise the last good drawing would stand there beside the failure message.
        place.current!.replaceChildren();
        setFailure(failureOf(error));
      }
    };
    draw();
    // Letters that come only now have other widths.
    if (document.fonts.status === 'loading') {
      // The check keeps a late redraw from putting the old slide over a newer one. The stack is
      // disposed by then as well, so `defer` would throw and `draw` would report that as a failed
      // slide.
      void settlePresentationFonts(document.fonts.ready, run.signal).then(() => {
        if (!run.signal.aborted) draw();
      });
    }
    return () => {
      run.abort();
      drawn.dispose();
    };
  }, [deck, slide, showSlide, openHref]);

  return (
    <>
      <div ref={room} className="office-slide-room">
        <div ref={place} className="office-slide" />
      </div>
      {failure && (
        <p className="office-slide-note" role="status">
          {t('editor.office.slideRenderFailed', {
            number: slide + 1,
            detail: bidiIsolate(explainFailure(failure, t)),
          })}
        </p>
      )}
    </>
  );
}
