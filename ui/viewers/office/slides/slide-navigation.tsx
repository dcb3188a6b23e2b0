import { ChevronLeft, ChevronRight } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from '../../../kit/controls/button.tsx';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import { focusQuietly } from '../../../kit/overlays/focus.ts';
import {
  createPresentationWheelGestureState,
  getPresentationNavigationTarget,
  reducePresentationWheelGesture,
} from './slide-steps.ts';

export interface SlideSelection {
  /** From 0. */
  readonly activeSlide: number;
  readonly slideCount: number;
  readonly onSelect: (slide: number) => void;
}

interface SlideRailProps extends SlideSelection {
  /** What stands beside the number of a slide. */
  readonly children: (slide: number) => ReactNode;
}

/** All slides, one below the other. */
export function SlideRail({ children, ...selection }: SlideRailProps): ReactNode {
  const { t, formatNumber } = useLocalization();
  const { activeSlide, slideCount, onSelect } = selection;
  const rail = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const tab = rail.current!.children[activeSlide] as HTMLElement | undefined;
    tab?.scrollIntoView({ block: 'nearest' });
    if (rail.current!.contains(document.activeElement)) tab?.focus({ preventScroll: true });
  }, [activeSlide]);
  return (
    <div
      ref={rail}
      className="office-slide-rail"
      role="tablist"
      aria-label={t('editor.office.slides')}
      aria-orientation="vertical"
      data-mv-scrollbar="content"
    >
      {Array.from({ length: slideCount }, (_, slide) => (
        <button
          key={slide}
          type="button"
          role="tab"
          aria-label={t('editor.office.slideNumber', { number: slide + 1 })}
          aria-selected={slide === activeSlide}
          tabIndex={slide === activeSlide ? 0 : -1}
          onClick={() => onSelect(slide)}
          onKeyDown={(event) => handlePresentationNavigationKeyDown(event, selection)}
        >
          <span className="office-slide-number">{formatNumber(slide + 1)}</span>
          {children(slide)}
        </button>
      ))}
    </div>
  );
}

/** The place of one slide. Keys, and swipes over it, lead to the others. */
export function SlideStage({
  children,
  ...selection
}: SlideSelection & { readonly children: ReactNode }): ReactNode {
  const { t } = useLocalization();
  const stage = useRef<HTMLDivElement>(null);
  const getSelection = useStableEventCallback(() => selection);
  useEffect(() => listenForSteps(stage.current!, getSelection), [getSelection]);
  // The button that has led to the first or the last slide is disabled by now; the keys lead back from there.
  useLayoutEffect(() => {
    if (stage.current!.querySelector(':disabled:focus')) focusQuietly(stage.current!);
  });
  return (
    <div
      ref={stage}
      className="office-slide-stage"
      role="group"
      aria-label={t('editor.office.slides')}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it takes the keys
      tabIndex={0}
    >
      {children}
      {selection.slideCount > 0 && <PresentationNavigation {...selection} />}
    </div>
  );
}

/** One swipe over the stage, or one notch of a wheel, leads one slide further, and so does a key. */
function listenForSteps(stage: HTMLElement, getSelection: () => SlideSelection): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  let gesture = createPresentationWheelGestureState();
  stage.addEventListener('keydown', (event) => handlePresentationNavigationKeyDown(event, getSelection()), {
    signal,
  });
  stage.addEventListener(
    'wheel',
    (event) => {
      if (event.ctrlKey || event.metaKey || event.shiftKey) return;
      const { activeSlide, slideCount, onSelect } = getSelection();
      const { handled, state, target } = reducePresentationWheelGesture(
        gesture,
        event,
        activeSlide,
        slideCount,
      );
      gesture = state;
      if (handled) event.preventDefault();
      if (target !== null) onSelect(target);
    },
    // React listens passively, and could not keep the page from scrolling.
    { signal, capture: true, passive: false },
  );
  return () => listening.abort();
}

/** Steps back and forth, with the place between them. */
function PresentationNavigation({ activeSlide, slideCount, onSelect }: SlideSelection): ReactNode {
  const { t } = useLocalization();
  return (
    <div className="office-slide-navigation">
      <IconButton
        icon={<ChevronLeft size={15} strokeWidth={1.75} aria-hidden />}
        label={t('editor.office.previousSlide')}
        disabled={activeSlide === 0}
        onClick={() => onSelect(activeSlide - 1)}
      />
      <span>{t('editor.office.slidePosition', { current: activeSlide + 1, total: slideCount })}</span>
      <IconButton
        icon={<ChevronRight size={15} strokeWidth={1.75} aria-hidden />}
        label={t('editor.office.nextSlide')}
        disabled={activeSlide === slideCount - 1}
        onClick={() => onSelect(activeSlide + 1)}
      />
    </div>
  );
}

function handlePresentationNavigationKeyDown(
  event: Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'preventDefault'>,
  { activeSlide, slideCount, onSelect }: SlideSelection,
): void {
  // Those belong to the window.
  if (event.ctrlKey || event.metaKey || event.altKey) return;
  const target = getPresentationNavigationTarget(event.key, activeSlide, slideCount);
  if (target === null) return;
  event.preventDefault();
  if (target !== activeSlide) onSelect(target);
}
