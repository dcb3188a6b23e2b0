/*
 * Measures how quickly the agent window reacts to somebody who types. Prompts are sent first, and
 * the frames until their row appears are counted. Then keys go by turns to a bare text area and to
 * the composer, once at rest and once while a long answer streams in. The bare field gives the
 * limit for its own phase, so the load of the machine weighs on both sides.
 */
import type { Page } from 'playwright';
import { openAgentWindow } from './parts/agent-window.ts';
import { median, type Figure } from './parts/figure.ts';

declare global {
  /** Times in the page, in milliseconds: from a key to the frame that shows it. */
  var keyTimes: number[];
}

const ROUNDS = 4;
/**
 * Four rounds of 25 keys give 100 times for each median.
 */
const KEYS = 25;
const PROMPTS = 12;
const MOST_FRAMES = 2;
/** Who types notices no less than this. */
const MOST_TIMES = 1.5;
const BETWEEN_TOKENS_MS = 10;
/** Faster than anybody types. Without it the browser lets frames wait for the keys. */
const BETWEEN_KEYS_MS = 25;

const LONG = 'The shares came to **104 %**, so I lowered two of them.\n\n'.repeat(400);

/** What somebody feels who writes to an agent, at rest and while it answers. */
export async function measure(): Promise<readonly Figure[]> {
  // The scripted agent answers at length only when the last message contains the word "stream";
  // the numbered prompts get one short sentence. A pause of 10 ms between tokens makes the 100
  // tokens a second named in the results.
  const { page, talk, end } = await openAgentWindow(({ messages }) => {
    const isStream = JSON.stringify(messages.at(-1)).includes('stream');
    return isStream ? { text: LONG, pauseMs: BETWEEN_TOKENS_MS } : { text: 'Yes.' };
  });
  try {
    await talk();
    await page.evaluate(watchKeys);
    const frames: number[] = [];
    for (let prompt = 0; prompt < PROMPTS; prompt += 1) {
      frames.push(await send(page, `prompt-${prompt}`));
      // The stop button is gone once the answer has ended, so the next prompt does not fall into a
      // running one.
      await page.locator('.agent-composer .is-stop').waitFor({ state: 'detached' });
    }

    const composer = '.agent-composer .cm-content';
    const [field, rest, busyField, busy]: [number[], number[], number[], number[]] = [[], [], [], []];
    // Field and composer alternate, so a slow spell of the machine touches both medians and not
    // just one.
    for (let round = 0; round < ROUNDS; round += 1) {
      field.push(...(await type(page, '#bare-field')));
      rest.push(...(await type(page, composer)));
    }
    await send(page, 'stream');
    await page.locator('.agent-markdown').last().waitFor();
    for (let round = 0; round < ROUNDS; round += 1) {
      busyField.push(...(await type(page, '#bare-field')));
      busy.push(...(await type(page, composer)));
    }

    const [bare, still] = [median(field), median(rest)];
    const [busyBare, streaming] = [median(busyField), median(busy)];
    const shown = median(frames);
    return [
      {
        name: 'Enter to the prompt’s own row',
        unit: 'frames',
        value: shown,
        limit: { value: 1, of: 'the next frame' },
        wanted: { text: `at most ${MOST_FRAMES}`, reached: shown <= MOST_FRAMES },
      },
      {
        name: 'A key in the composer',
        unit: 'ms',
        value: still,
        limit: { value: bare, of: 'a key in a bare text field' },
        wanted: { text: `at most ${MOST_TIMES} times`, reached: still <= MOST_TIMES * bare },
      },
      {
        name: 'A key in the composer during 100 tokens a second',
        unit: 'ms',
        value: streaming,
        limit: { value: busyBare, of: 'a key in a bare text field meanwhile' },
        wanted: { text: `at most ${MOST_TIMES} times`, reached: streaming <= MOST_TIMES * busyBare },
      },
    ];
  } finally {
    await end();
  }
}

/** Frames from Enter until the prompt stands in the conversation. */
async function send(page: Page, prompt: string): Promise<number> {
  await page.locator('.agent-composer .cm-content').click();
  await page.keyboard.insertText(prompt);
  // Deliberately not awaited: the listener has to wait in the page before Enter is pressed, and
  // the promise settles only after that key.
  const counting = page.evaluate(async (text) => {
    await new Promise((resolve) => {
      addEventListener('keydown', resolve, { once: true, capture: true });
    });
    const isShown = () =>
      [...document.querySelectorAll('.agent-message-user')].some((row) => row.textContent?.includes(text));
    let count = 0;
    // A frame passes before the first look, so the smallest possible result is 1, the very next
    // frame.
    do {
      await new Promise(requestAnimationFrame);
      count += 1;
    } while (!isShown());
    return count;
  }, prompt);
  await page.waitForTimeout(50); // it listens by then
  await page.keyboard.press('Enter');
  return counting;
}

async function type(page: Page, selector: string): Promise<readonly number[]> {
  await page.locator(selector).click();
  // The void keeps the new array from being sent back as a result.
  await page.evaluate(() => void (keyTimes = []));
  for (let key = 0; key < KEYS; key += 1) {
    // The five characters repeat, so a space comes after every three letters and words keep
    // forming.
    await page.keyboard.press('abc d'[key % 5]!);
    await page.waitForTimeout(BETWEEN_KEYS_MS);
  }
  return page.evaluate(() => keyTimes);
}

/**
 * Runs inside the page, so it can use nothing from the module around it.
 */
function watchKeys(): void {
  const field = document.body.appendChild(document.createElement('textarea'));
  field.id = 'bare-field';
  field.style.cssText = 'position: fixed; z-index: 9; inset: 100px auto auto 300px; width: 300px';
  globalThis.keyTimes = [];
  // A message posted from an animation frame is handled as a task of its own, after that frame's
  // callbacks. The time therefore includes more than the wait for the frame to begin.
  const drawn = new MessageChannel();
  const waiting: number[] = [];
  drawn.port1.addEventListener('message', () => {
    const now = performance.now();
    // Keys that share a frame are settled together by its first message; a second message then
    // finds the list empty. The event's timeStamp and performance.now() count from the same
    // origin, so they can be subtracted.
    for (const start of waiting.splice(0)) keyTimes.push(now - start);
  });
  drawn.port1.start();
  const note = ({ timeStamp }: KeyboardEvent) => {
    waiting.push(timeStamp);
    requestAnimationFrame(() => drawn.port2.postMessage(null));
  };
  addEventListener('keydown', note, { capture: true });
}
