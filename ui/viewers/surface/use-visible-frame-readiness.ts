import { useCallback, useEffect, useRef, useState } from 'react';

interface VisibleFrameReadiness {
  readonly ready: boolean;
  /** For the load event of the embedded frame. */
  readonly onFrameLoad: () => void;
}

/**
 * Tells when an embedded page can be seen, which is two frames after it has loaded. The key names everything that
 * changes what the page shows; null means that there is none.
 */
export function useVisibleFrameReadiness(frameKey: string | null): VisibleFrameReadiness {
  const [readyKey, setReadyKey] = useState<string | null>(null);
  const frame = useRef(0);
  useEffect(() => {
    if (frameKey === null) return;
    return () => {
      cancelAnimationFrame(frame.current);
      setReadyKey(null); // the same page may come back, and then loads again
    };
  }, [frameKey]);
  const onFrameLoad = useCallback(() => {
    if (frameKey === null) return;
    cancelAnimationFrame(frame.current);
    frame.current = requestAnimationFrame(() => {
      frame.current = requestAnimationFrame(() => setReadyKey(frameKey));
    });
  }, [frameKey]);
  return { ready: frameKey !== null && frameKey === readyKey, onFrameLoad };
}
