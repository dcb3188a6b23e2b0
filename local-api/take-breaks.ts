import { setImmediate as nextTurn } from 'node:timers/promises';

/** After so long, whatever else the process has to do comes first. */
const LONGEST_STEP_MS = 10;

/** For a loop over thousands of things: its process stands still if it does not wait for this function before each. */
export function takeBreaks(): () => Promise<void> {
  let start = performance.now();
  return async () => {
    if (performance.now() - start < LONGEST_STEP_MS) return;
    await nextTurn();
    start = performance.now();
  };
}
