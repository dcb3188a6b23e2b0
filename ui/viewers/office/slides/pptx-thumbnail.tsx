import { useEffect, useRef, type ReactNode } from 'react';
import type { FrameQueue } from './frame-queue.ts';
import type { Deck, DrawnSlide } from './open-deck.ts';

/** Slides this near to the visible ones are drawn too. */
const MARGIN = '240px 0px';
const MIN_WIDTH = 72;
const DEFAULT_WIDTH = 112;

interface PptxThumbnailProps {
  readonly deck: Deck;
  readonly slide: number;
  readonly enqueue: FrameQueue;
}

/** A small picture of a slide, drawn once, when it first comes near. */
export function PptxThumbnail({ deck, slide, enqueue }: PptxThumbnailProps): ReactNode {
  const frame = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const place = frame.current!;
    let drawn: DrawnSlide | null = null;
    let takeBack = (): unknown => null;
    const setState = (state: 'waiting' | 'rendering' | 'ready' | 'error'): void => {
      place.dataset['renderState'] = state;
    };
    const draw = (): void => {
      setState('rendering');
      const width = Math.max(MIN_WIDTH, place.clientWidth || DEFAULT_WIDTH);
      place.style.setProperty('--office-slide-scale', `${width / deck.width}`);
      try {
        drawn = deck.drawSlide(slide);
        place.replaceChildren(drawn.element);
        drawn.ready.then(
          () => setState('ready'),
          () => setState('error'),
        );
      } catch {
        setState('error');
      }
    };
    setState('waiting');
    const observer = new IntersectionObserver(
      (entries) => {
        if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
        observer.disconnect();
        takeBack = enqueue(draw);
      },
      { root: place.closest('[role="tablist"]'), rootMargin: MARGIN },
    );
    observer.observe(place);
    return () => {
      observer.disconnect();
      takeBack();
      drawn?.dispose();
      place.replaceChildren();
    };
  }, [deck, slide, enqueue]);
  return (
    <span
      ref={frame}
      className="office-slide-thumbnail"
      style={{ aspectRatio: `${deck.width} / ${deck.height}` }}
      aria-hidden
      inert
    />
  );
}
