import { useEffect, useState } from 'react';

const SHOWN_MS = 6000;

/** Whether to tell of a failure. The notice goes away by itself. */
export function useFailureNotice(): readonly [boolean, (failed: boolean) => void] {
  const [failed, setFailed] = useState(false);
  useEffect(() => {
    if (!failed) return;
    const timer = setTimeout(() => setFailed(false), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [failed]);
  return [failed, setFailed];
}
