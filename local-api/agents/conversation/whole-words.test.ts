/*
 * Sends a sentence with two keys, in pieces of up to three characters, through the word holder
 * into a live display, and checks each text shown on the way as well as the last.
 */
import { setTimeout } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { textsOf } from '../test-conversation.ts';
import { createLiveDisplay } from '../transcript/live-display.ts';
import { createWholeWords } from './whole-words.ts';

test('a key that comes in pieces is never seen, and no word is lost', async () => {
  const secret = 'sk-planted-1234567890abcdef';
  const said = `Use ${secret} or api_key: abcdefgh12345678 — then go`;
  const display = createLiveDisplay();
  display.apply({ type: 'turn.started', turnId: 't', payload: {} });
  const text = () => textsOf(display.get()).join('');
  const seen: string[] = [];
  const words = createWholeWords((event) => {
    display.apply(event);
    seen.push(text());
  });

  for (const piece of said.match(/.{1,3}/gu)!) {
    words.hear({ type: 'assistant.delta', turnId: 't', itemId: 'a', payload: { text: piece } });
    // The pause outlasts the 16 ms drawing timer, so held words are told in several steps and not
    // all at the release.
    if (piece.includes(' ')) await setTimeout(20);
  }
  words.release();

  expect(seen.length).toBeGreaterThan(3);
  expect(seen.join('\n')).not.toMatch(/sk-|abcd/u);
  expect(text()).toBe('Use [redacted] or api_key: [redacted] — then go');
});
