import type { DataPort } from '#ui/core/data-port.ts';
import { usePassingState } from '#ui/kit/hooks/use-passing-state.ts';
import { useStableEventCallback } from '#ui/kit/hooks/use-stable-event-callback.ts';

/** Opens files in other programs. `failure` holds for some seconds why one did not open. */
export function useExternalOpening({ openExternalFile }: DataPort) {
  const [failure, setFailure] = usePassingState<unknown>(null);
  const open = useStableEventCallback(async (path: string): Promise<void> => {
    setFailure(null);
    await openExternalFile?.(path).catch(setFailure);
  });
  return { open, failure };
}
