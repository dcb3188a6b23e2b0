import { useLayoutEffect, useRef, useState } from 'react';

/** Returns the same function at every render; it calls the latest `callback`. For event handlers only. */
export function useStableEventCallback<Arguments extends unknown[], Result>(
  callback: (...args: Arguments) => Result,
): (...args: Arguments) => Result {
  const latest = useRef(callback);
  useLayoutEffect(() => {
    latest.current = callback;
  }, [callback]);
  const [stable] = useState(
    () =>
      (...args: Arguments) =>
        latest.current(...args),
  );
  return stable;
}
