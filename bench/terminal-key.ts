/*
 * Times a typed letter until the terminal page has seen its echo, and compares that with the time
 * a bare message takes there and back. Both times come from the same key press and start at the
 * same `sent`, so a slow moment touches both. The medians of 100 keys decide.
 */
import { median, type Figure } from './parts/figure.ts';
import { openTerminalWindow } from './parts/terminal-window.ts';

const MOST = 2;
const KEYS = 100;

/** A letter is typed, the shell shows it, and the page has read that. */
export async function measure(): Promise<Figure> {
  const { page, end } = await openTerminalWindow({});
  try {
    const echoes: number[] = [];
    const trips: number[] = [];
    for (let key = 0; key < KEYS; key += 1) {
      const letter = 'abcdefgh'[key % 8]!;
      // Has to come before the key press, or the echo could arrive while nothing waits for it.
      await page.evaluate((text) => terminalWatch!.expect(text), letter);
      await page.keyboard.press(letter);
      const time = await page.evaluate(() => terminalWatch!.seen);
      const { sent, taken } = await page.evaluate(() => terminalWatch!.key);
      echoes.push(time - sent);
      trips.push(taken - sent);
    }
    const [value, limit] = [median(echoes), median(trips)];
    return {
      name: 'A typed letter to its echo in the terminal',
      unit: 'ms',
      value,
      limit: { value: limit, of: 'a bare message there and back' },
      wanted: { text: `at most ${MOST} times`, reached: value <= MOST * limit },
    };
  } finally {
    await end();
  }
}
