import { useEffect, useState } from 'react';
import type { DataPort } from '#ui/core/data-port.ts';
import { useStableEventCallback } from '#ui/kit/hooks/use-stable-event-callback.ts';

const FAILURE_SHOWN_MS = 6000;

/** Opens files in other programs. `failure` holds for some seconds why one did not open. */
export function useExternalOpening({ openExternalFile }: DataPort) {
  const [failure, setFailure] = useState<unknown>(null);
  useEffect(() => {
    if (failure === null) return;
    const timer = setTimeout(() => setFailure(null), FAILURE_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [failure]);
  const open = useStableEventCallback(async (path: string): Promise<void> => {
    setFailure(null);
    await openExternalFile?.(path).catch(setFailure);
  });
  return { open, failure };
}
