import { setTimeout } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { createAgentSessionActor } from '../domain/session-actor.ts';
import { createWholeWords } from './whole-words.ts';

test('a key that comes in pieces is never seen, and no word is lost', async () => {
  const secret = 'sk-planted-1234567890abcdef';
  const said = `Use ${secret} or api_key: abcdefgh12345678 — then go`;
  const source = { sessionId: 's', runtimeId: 'pi', providerSessionId: null };
  const actor = createAgentSessionActor({});
  actor.dispatch({ type: 'adapter.attached' });
  actor.appendEvent(source, { type: 'turn.started', turnId: 't', payload: {} });
  const text = () =>
    actor
      .display()
      .messages.map((message) => message.text)
      .join('');
  const seen: string[] = [];
  const words = createWholeWords((event) => {
    actor.appendEvent(source, event);
    seen.push(text());
  });

  for (const delta of said.match(/.{1,3}/gu)!) {
    words.hear({ type: 'assistant.delta', turnId: 't', itemId: 'a', payload: { delta } });
    if (delta.includes(' ')) await setTimeout(20);
  }
  words.release();

  expect(seen.length).toBeGreaterThan(3);
  expect(seen.join('\n')).not.toMatch(/sk-|abcd/u);
  expect(text()).toBe('Use [redacted] or api_key: [redacted] — then go');
});
