/*
 * Renders a component again whenever the state of its store changes.
 */
import { useSyncExternalStore } from 'react';
import type { StateSource } from '../../core/state-store.ts';

export function useStoreState<State>({ subscribe, getState }: StateSource<State>): State {
  return useSyncExternalStore(subscribe, getState);
}
