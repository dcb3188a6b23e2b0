import { setTimeout as delay } from 'node:timers/promises';
import { median, type Figure } from './parts/figure.ts';
import { showSourceEditors, writeSource } from './parts/source-editors.ts';

const ROUNDS = 25;
const MOST_TIMES = 1.3;
/** The text before is still being parsed after it is shown, which must not count for the next one. */
const REST_MS = 250;

/** A source file takes the place of another one; beside it, the text component alone is given the same text. */
export async function measure(): Promise<Figure> {
  const { browser, page } = await showSourceEditors();
  const text = writeSource();
  const open = async (where: 'document' | 'bare') => {
    await delay(REST_MS);
    return page.evaluate(([source, place]) => sourceEditors!.open(source, place), [text, where] as const);
  };
  const documents: number[] = [];
  const bare: number[] = [];
  // Taken in turns, so that a busy moment of the machine meets both; the first rounds only warm up.
  for (let round = -3; round < ROUNDS; round += 1) {
    const times = [await open('document'), await open('bare')];
    if (round >= 0) [documents, bare].forEach((list, index) => list.push(times[index]!));
  }
  await browser.close();
  const [value, limit] = [median(documents), median(bare)];
  return {
    name: 'Opening 1 MB of source',
    unit: 'ms',
    value,
    limit: { value: limit, of: 'the text component alone' },
    wanted: { text: `a ratio of at most ${MOST_TIMES}`, reached: value / limit <= MOST_TIMES },
  };
}
