import { useEffect, useEffectEvent } from 'react';
import { describeError } from '#shared/describe-error.ts';

/**
 * Measures once, after the first drawing. The page's `__MARROVEK_<subject>_SMOKE_RESULT__` then holds what `run` has
 * found, or `{ error }`. Nothing is published of a screen that has gone.
 */
export function useHarnessRun(subject: string, run: (isGone: () => boolean) => Promise<object>): void {
  const measure = useEffectEvent(async (isGone: () => boolean) => {
    const result = await run(isGone).catch((error: unknown) => ({ error: describeError(error) }));
    if (!isGone()) Reflect.set(globalThis, `__MARROVEK_${subject}_SMOKE_RESULT__`, result);
  });
  useEffect(() => {
    let isGone = false;
    void measure(() => isGone);
    return () => void (isGone = true);
  }, []);
}
