/** `npm` passes on what the terminal has sent to everybody already: two signals at once are one. */
const SAME_SIGNAL_MS = 1000;
const INSISTING_MS = 10_000;

/** The application saves and quits when the system or the terminal asks it to end; who insists gets that at once. */
export function quitOnSignals(quit: () => void): void {
  let lastAsked = -Infinity;
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      const elapsed = performance.now() - lastAsked;
      if (elapsed < SAME_SIGNAL_MS) return;
      if (elapsed < INSISTING_MS) process.exit(1);
      lastAsked = performance.now();
      quit();
    });
  }
}
