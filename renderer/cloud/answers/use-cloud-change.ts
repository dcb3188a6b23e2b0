import { useRef, useState } from 'react';
import { useCloud, useIsOffline } from './cloud.ts';
import { cloudFailureOf, type CloudFailure, type RequestCloud } from './cloud-requests.ts';

interface CloudChange {
  /** Nothing can be changed now: a change is on its way, or the cloud can't be reached. */
  readonly waits: boolean;
  readonly isBusy: boolean;
  /** Why the last change was not made, or only half of it. */
  readonly failure: CloudFailure | null;
  readonly clearFailure: () => void;
  /** One at a time: a second click does nothing. False when it was not made. */
  readonly run: (change: (request: RequestCloud) => Promise<unknown>) => Promise<boolean>;
}

/** Changes something in the cloud. Whatever has come of it, pages then show what is there. */
export function useCloudChange(): CloudChange {
  const { request, answers } = useCloud();
  const isOffline = useIsOffline();
  const isRunning = useRef(false);
  const [{ isBusy, failure }, setState] = useState<Pick<CloudChange, 'isBusy' | 'failure'>>(IDLE);

  const run: CloudChange['run'] = async (change) => {
    if (isRunning.current) return false;
    isRunning.current = true;
    setState({ isBusy: true, failure: null });
    const reason = await change(request).then(
      () => null,
      (error: unknown) => cloudFailureOf(error),
    );
    await answers.changed();
    isRunning.current = false;
    setState({ isBusy: false, failure: reason });
    return reason === null;
  };

  return {
    waits: isBusy || isOffline,
    isBusy,
    failure,
    clearFailure: () => setState((now) => ({ ...now, failure: null })),
    run,
  };
}

const IDLE = { isBusy: false, failure: null };
