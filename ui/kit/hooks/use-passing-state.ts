import { useEffect, useState } from 'react';

const NOTICE_MS = 6000;

/** What shows for a while, such as the notice of a failure, and then goes back to `atRest` by itself. */
export function usePassingState<Value>(
  atRest: Value,
  shownMs = NOTICE_MS,
): readonly [Value, (next: Value) => void] {
  const [state, setState] = useState(atRest);
  useEffect(() => {
    if (Object.is(state, atRest)) return;
    const timer = setTimeout(() => setState(atRest), shownMs);
    return () => clearTimeout(timer);
  }, [state, atRest, shownMs]);
  return [state, setState];
}
