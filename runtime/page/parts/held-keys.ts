/** Its user sees by then that the page is behind. */
const LATE_MS = 100;

/**
 * The browser hands over keys before all else. A held one that repeats faster than the page can follow would leave no
 * turn for anything, not even for the answer to a save. Once a repeat comes too late, all are dropped until everything
 * else has had its turn; so the key also stops when its user lets go.
 */
export function slowHeldKeys(): void {
  let othersWait = false;
  let isLate = false;
  const giveTurn = (): void => {
    othersWait = false;
    isLate = false;
  };
  const listener = (event: KeyboardEvent): void => {
    if (!event.repeat) return;
    isLate ||= othersWait && performance.now() - event.timeStamp > LATE_MS;
    if (isLate) {
      event.preventDefault();
      event.stopImmediatePropagation();
    } else if (!othersWait) {
      othersWait = true;
      setTimeout(giveTurn);
    }
  };
  addEventListener('keydown', listener, true);
}
