import { useCallback, useEffect, useRef, useState } from 'react';
import type { Unsubscribe } from '#shared/unsubscribe.ts';

interface RemoteState<State> {
  /** Null until the first answer. */
  readonly state: State | null;
  readonly phase: 'busy' | 'ready' | 'failed';
  /**
   * The answer of `work` becomes the new state. Until it comes, `expected` is shown, so that a switch follows the hand.
   * A call during another one is ignored.
   */
  readonly run: (work: () => Promise<State>, expected?: Partial<State>) => void;
}

/** A setting that the main process stores. Pass the same two functions at every render. */
export function useRemoteState<State>(
  read: () => Promise<State>,
  subscribe?: (listener: (state: State) => void) => Unsubscribe,
): RemoteState<State> {
  const [state, setState] = useState<State | null>(null);
  const [phase, setPhase] = useState<RemoteState<State>['phase']>('busy');
  const isBusy = useRef(true);
  const settle = useCallback(
    (answer: Promise<State>) =>
      answer
        .finally(() => (isBusy.current = false))
        .then(
          (answered) => {
            setState(answered);
            setPhase('ready');
          },
          (error: unknown) => {
            console.warn('A setting could not be read or changed:', error);
            setPhase('failed');
          },
        ),
    [],
  );
  const run = useCallback(
    (work: () => Promise<State>, expected?: Partial<State>) => {
      if (isBusy.current) return;
      isBusy.current = true;
      setPhase('busy');
      const shown = expected && state && { ...state, ...expected };
      if (shown) setState(shown);
      const answer = work();
      answer.catch(() => setState((current) => (current === shown ? state : current)));
      void settle(answer);
    },
    [settle, state],
  );
  useEffect(() => {
    void settle(read());
    return subscribe?.(setState);
  }, [read, subscribe, settle]);
  return { state, phase, run };
}
