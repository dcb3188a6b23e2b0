const MOST_LINES_A_SECOND = 200;
const MOST_CHARACTERS = 10_000;

/** All pages share one way to the main process, and a page that tells of each of a million points would block it. */
export function limitConsole(): void {
  let second = 0;
  let lines = 0;
  const shorten = (value: unknown) => (typeof value === 'string' ? value.slice(0, MOST_CHARACTERS) : value);
  for (const name of ['debug', 'dir', 'error', 'info', 'log', 'table', 'trace', 'warn'] as const) {
    console[name] = new Proxy(console[name], {
      apply(write, self, values) {
        const now = Math.floor(performance.now() / 1000);
        lines = now === second ? lines + 1 : 1;
        second = now;
        if (lines <= MOST_LINES_A_SECOND) Reflect.apply(write, self, values.map(shorten));
      },
    });
  }
}
