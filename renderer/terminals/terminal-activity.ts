/** Tells whether an agent in a terminal is at work, by its title and by what it writes. */
export interface TerminalActivityTracker {
  readonly noteTitle: (title: string) => void;
  readonly noteOutput: () => void;
  /**
   * The program is about to draw again without doing any work: its terminal has another size or is shown again, or the
   * user types. For a moment that does not make an idle agent busy.
   */
  readonly beginPresentationRefresh: () => void;
  readonly reset: () => void;
}

/** Agents at work draw something all the time, if only the seconds that pass. */
const OUTPUT_IDLE_MS = 1_500;
const REFRESH_MS = 1_000;

/** While they work, agents turn a wheel of dots in the title. */
const BUSY_TITLE = /^\s*[\u2801-\u28ff]/;

/** `onChange` hears of each change; at first the agent is idle. */
export function createTerminalActivityTracker(onChange: (isBusy: boolean) => void): TerminalActivityTracker {
  let hasBusyTitle = false;
  let outputTimer: ReturnType<typeof setTimeout> | undefined;
  let refreshEnd = 0;
  let wasBusy = false;

  function publish(): void {
    const isBusy = hasBusyTitle || outputTimer !== undefined;
    if (isBusy === wasBusy) return;
    wasBusy = isBusy;
    onChange(isBusy);
  }

  function forgetOutput(): void {
    clearTimeout(outputTimer);
    outputTimer = undefined;
    publish();
  }

  return Object.freeze({
    noteTitle(title: string) {
      hasBusyTitle = BUSY_TITLE.test(title);
      publish();
    },
    noteOutput() {
      if (outputTimer === undefined && performance.now() < refreshEnd) return;
      clearTimeout(outputTimer);
      outputTimer = setTimeout(forgetOutput, OUTPUT_IDLE_MS);
      publish();
    },
    beginPresentationRefresh() {
      refreshEnd = performance.now() + REFRESH_MS;
    },
    reset() {
      hasBusyTitle = false;
      forgetOutput();
    },
  });
}
