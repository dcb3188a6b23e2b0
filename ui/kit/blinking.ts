const HALF_MS = 600;

export interface Blinking {
  /** Shows it, and goes on from there. */
  restart(): void;
  /** Leaves it shown. */
  stop(): void;
}

/**
 * Shows and hides a cursor in turns. A style sheet could do that too, but the browser draws sixty frames a second for
 * an animation, also for one that changes nothing in most of them.
 */
export function createBlinking(show: (isShown: boolean) => void): Blinking {
  let timer: ReturnType<typeof setInterval> | undefined;
  let isShown = true;

  function change(next: boolean): void {
    if (next === isShown) return;
    isShown = next;
    show(isShown);
  }
  function stop(): void {
    clearInterval(timer);
    change(true);
  }

  return Object.freeze({
    restart() {
      stop();
      timer = setInterval(() => change(!isShown), HALF_MS);
    },
    stop,
  });
}
