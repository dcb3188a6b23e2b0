import { useEffect, useEffectEvent, useRef, type ReactNode } from 'react';

/** Pixels around the view: whoever scrolls with a wheel never meets an empty place. */
const AHEAD = 2000;
/** Of a step with one line. */
const STEP_HEIGHT = 77;

interface UndrawnStepsProps {
  readonly count: number;
  readonly onNear: () => void;
}

/** Keeps the place of steps that nobody has come near to yet, and tells when somebody does. */
export function UndrawnSteps({ count, onNear }: UndrawnStepsProps): ReactNode {
  const place = useRef<HTMLDivElement>(null);
  const tell = useEffectEvent(onNear);
  useEffect(() => {
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some(({ isIntersecting }) => isIntersecting)) tell();
      },
      { root: place.current!.closest('.flow'), rootMargin: `${AHEAD}px` },
    );
    observer.observe(place.current!);
    return () => observer.disconnect();
  }, []);
  return <div ref={place} style={{ height: count * STEP_HEIGHT }} />;
}
