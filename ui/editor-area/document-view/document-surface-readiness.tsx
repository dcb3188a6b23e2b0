import { useEffectEvent, useLayoutEffect, useRef, type ReactNode } from 'react';
import { flushSync } from 'react-dom';

const BUSY = '[aria-busy="true"]';
const READY = '[data-document-surface-ready="true"]';
const STABLE_FRAMES = 2;

interface ReadinessBoundaryProps {
  readonly onReady?: (() => void) | null | undefined;
  readonly children: ReactNode;
}

/**
 * Tells when the viewer inside has drawn its first picture: nothing in it is busy, and it either says so itself or has
 * stayed that way for two frames.
 */
export function DocumentSurfaceReadinessBoundary({
  readinessKey,
  ...props
}: ReadinessBoundaryProps & {
  /** Names what is shown; another one begins anew. */
  readonly readinessKey: string;
}): ReactNode {
  return <Boundary key={readinessKey} {...props} />;
}

function Boundary({ onReady, children }: ReadinessBoundaryProps): ReactNode {
  const element = useRef<HTMLDivElement>(null);
  const report = useEffectEvent(() => onReady?.());
  const isAsked = Boolean(onReady);

  useLayoutEffect(() => {
    if (!isAsked) return;
    const surface = element.current!;
    let frame = 0;
    let stableFrames = 0;
    const stop = (): void => {
      cancelAnimationFrame(frame);
      observer.disconnect();
    };
    const check = (): void => {
      if (surface.querySelector(BUSY)) {
        stableFrames = 0; // the next change of the surface goes on
      } else if (stableFrames === STABLE_FRAMES || surface.querySelector(READY)) {
        stop();
        report();
      } else {
        // One that waits is kept: a viewer may change something in every frame.
        frame ||= requestAnimationFrame(() => {
          frame = 0;
          stableFrames += 1;
          check();
        });
      }
    };
    const observer = new MutationObserver(() => flushSync(check)); // into the frame that is being made
    observer.observe(surface, {
      subtree: true,
      childList: true,
      attributeFilter: ['aria-busy', 'data-document-surface-ready'],
    });
    check();
    return stop;
  }, [isAsked]);

  return (
    <div ref={element} className="document-surface-readiness-boundary">
      {children}
    </div>
  );
}
