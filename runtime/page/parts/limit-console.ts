const MOST_LINES_A_SECOND = 200;
const MOST_CHARACTERS = 10_000;

/**
 * All pages and their workers share one way to the browser and the main process, and one that tells of each of a
 * million points would block it.
 */
export function limitConsole(): void {
  let second = 0;
  let lines = 0;
  const shorten = (value: unknown) => (typeof value === 'string' ? value.slice(0, MOST_CHARACTERS) : value);
  Reflect.deleteProperty(console, 'context'); // it gives another console, without limits
  for (const [name, write] of Object.entries(console)) {
    if (typeof write !== 'function' || name === 'createTask') continue; // that one writes nothing
    const limited = new Proxy(write, {
      apply(_, self, values) {
        if (name === 'assert' && values[0]) return;
        const now = Math.floor(performance.now() / 1000);
        lines = now === second ? lines + 1 : 1;
        second = now;
        if (lines <= MOST_LINES_A_SECOND) Reflect.apply(write, self, values.map(shorten));
      },
    });
    Reflect.set(console, name, limited);
  }
}
