const PAUSE_MS = 500;

/** Calls `report` while the page handles what its user does, and not for each key. */
export function reportInput(report: () => void): void {
  let next = 0;
  const listener = () => {
    const now = performance.now(); // the event itself may have waited long
    if (now < next) return;
    next = now + PAUSE_MS;
    report();
  };
  for (const type of ['keydown', 'pointerdown', 'pointermove']) addEventListener(type, listener, true);
}
