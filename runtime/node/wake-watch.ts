const LOOK_MS = 10_000;

/** Calls `onWake` after the system has slept: its clock went on, and the timers of this process did not. */
export function watchWake(onWake: () => void): void {
  let clock = Date.now();
  let awake = performance.now();
  setInterval(() => {
    const slept = Date.now() - clock - (performance.now() - awake);
    clock = Date.now();
    awake = performance.now();
    if (slept > LOOK_MS) onWake();
  }, LOOK_MS).unref();
}
