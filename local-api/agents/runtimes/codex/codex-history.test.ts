/*
 * Checks how a thread is read when Codex refuses to tell its turns in pages. A refusal that marks
 * an older Codex leads to one request for the whole thread, and any other error reaches the
 * caller.
 */
import { expect, test } from 'vitest';
import type { Fields } from '#shared/fields.ts';
import { readCodexThread } from './codex-history.ts';

const TURN = {
  id: 'turn-1',
  status: 'completed',
  items: [
    { type: 'userMessage', id: 'one', content: [{ type: 'text', text: 'Plant beans' }] },
    { type: 'agentMessage', id: 'two', text: 'They are planted.' },
  ],
};

// The first is known by its code, the second only by its words, as its code stands for any invalid
// request.
test.each([
  { code: -32_601, message: 'Nobody knows that' },
  { code: -32_600, message: 'Invalid request: unknown variant `thread/turns/list`' },
])('a Codex that knows no pages tells the whole thread: $message', async ({ code, message }) => {
  async function request(method: string): Promise<Fields> {
    if (method === 'thread/read') return { thread: { id: 'thread', turns: [TURN] } };
    // The request for pages ends here, which forces the second way.
    throw Object.assign(new Error(message), { code });
  }
  const { events, gap } = await readCodexThread(request, 'thread');
  expect(gap).toBeNull();
  expect(JSON.stringify(events)).toMatch(/Plant beans.*They are planted/u);
});

test('any other refusal is told', async () => {
  const request = () => Promise.reject(new Error('The disk is full'));
  await expect(readCodexThread(request, 'thread')).rejects.toThrow('The disk is full');
});
