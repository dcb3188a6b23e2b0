import { useEffect, useEffectEvent } from 'react';

const PAUSE_MS = 3000;
/** Ten minutes. Whoever comes back later still finds the newest state. */
const MOST_TIMES = 200;

/** Asks again while something goes on elsewhere, and as soon as the user comes back to the window. */
export function useRepeatedRefresh(isWaiting: boolean, refresh: () => void): void {
  const ask = useEffectEvent(refresh);
  useEffect(() => {
    if (!isWaiting) return;
    let times = 0;
    const timer = setInterval(() => {
      times += 1;
      if (times === MOST_TIMES) clearInterval(timer);
      ask();
    }, PAUSE_MS);
    const onFocus = () => ask();
    addEventListener('focus', onFocus);
    return () => {
      clearInterval(timer);
      removeEventListener('focus', onFocus);
    };
  }, [isWaiting]);
}
