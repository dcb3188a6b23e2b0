import { useLayoutEffect, useRef, useState } from 'react';

/** One function for the life of the view, which runs what the latest render gave. For handlers, not for rendering. */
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
