import { ChevronLeft, ChevronRight } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, type KeyboardEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from '../../../kit/controls/button.tsx';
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
  }, [activeSlide, slideCount]);
  return (
    <div
      ref={rail}
      className="office-slide-rail"
      role="tablist"
      aria-label={t('editor.office.slides')}
      aria-orientation="vertical"
      data-mv-scrollbar="content"
      onKeyDown={(event) => handlePresentationNavigationKeyDown(event, selection)}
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
        >
          <span className="office-slide-number">{formatNumber(slide + 1)}</span>
          {children(slide)}
        </button>
      ))}
    </div>
  );
}

interface SlideStageProps extends SlideSelection {
  /** What the slides come from. */
  readonly source: unknown;
  readonly children: ReactNode;
}

/** The place of one slide. Keys, and swipes over it, lead to the others. */
export function SlideStage({ source, children, ...selection }: SlideStageProps): ReactNode {
  const { t } = useLocalization();
  const stage = useWheelNavigation(selection, source);
  return (
    <div
      ref={stage}
      className="office-slide-stage"
      role="group"
      aria-label={t('editor.office.slides')}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it takes the keys
      tabIndex={0}
      onKeyDown={(event) => handlePresentationNavigationKeyDown(event, selection)}
    >
      {children}
      {selection.slideCount > 0 && <PresentationNavigation {...selection} />}
    </div>
  );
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
  event: KeyboardEvent,
  { activeSlide, slideCount, onSelect }: SlideSelection,
): void {
  // Those belong to the window.
  if (event.ctrlKey || event.metaKey || event.altKey) return;
  const target = getPresentationNavigationTarget(event.key, activeSlide, slideCount);
  if (target === null) return;
  event.preventDefault();
  if (target !== activeSlide) onSelect(target);
}

/** One swipe over the element, or one notch of a wheel, leads one slide further. */
function useWheelNavigation(selection: SlideSelection, source: unknown) {
  const element = useRef<HTMLDivElement>(null);
  const latest = useRef(selection);
  useLayoutEffect(() => {
    latest.current = selection;
  });
  const { slideCount } = selection;
  useEffect(() => {
    const place = element.current!;
    let state = createPresentationWheelGestureState();
    const move = (event: WheelEvent): void => {
      if (event.ctrlKey || event.metaKey || event.shiftKey) return;
      const { activeSlide, onSelect } = latest.current;
      const result = reducePresentationWheelGesture(state, event, activeSlide, slideCount);
      state = result.state;
      if (result.handled) event.preventDefault();
      if (result.target !== null) onSelect(result.target);
    };
    // React listens passively, and could not keep the page from scrolling.
    place.addEventListener('wheel', move, { capture: true, passive: false });
    return () => place.removeEventListener('wheel', move, { capture: true });
  }, [slideCount, source]);
  return element;
}
