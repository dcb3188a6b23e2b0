/*
 * Feeds made-up usage reports of Codex, Claude and Pi through their real event translators and
 * checks that the same payload fields come out. Each agent is handled in turn, and the Claude and
 * Pi translators keep their state between messages.
 */
import { expect, test } from 'vitest';
import type { AgentEvent } from '../agent-events/agent-event.ts';
import { createPiTurn } from '../protocols/pi-rpc/pi-events.ts';
import { createClaudeTurn } from './claude/claude-turn.ts';
import { createCodexEvents } from './codex/codex-events.ts';

const usageIn = (events: readonly AgentEvent[]) =>
  events.findLast(({ type }) => type === 'usage.updated')?.payload;

test('each agent counts tokens in its own way, and people read them in one', () => {
  const codex = createCodexEvents()('thread/tokenUsage/updated', {
    tokenUsage: {
      total: { inputTokens: 900, cachedInputTokens: 700, outputTokens: 60, totalTokens: 960 },
      last: { totalTokens: 500 },
      modelContextWindow: 1_000,
    },
  });
  // Input already holds the cached part here: 900 + 60 = 960. The context in use comes from the
  // last request, 500, not from the running total.
  expect(usageIn(codex)).toEqual({
    inputTokens: 900,
    cachedTokens: 700,
    outputTokens: 60,
    totalTokens: 960,
    tokens: 500,
    contextWindow: 1_000,
  });

  const claude = createClaudeTurn('t');
  const usage = { input_tokens: 10, output_tokens: 5, cache_read_input_tokens: 300 };
  const delta = { type: 'stream_event', event: { type: 'message_delta', usage } };
  // Cached tokens are counted apart from input here: the total is 10 + 5 = 15, while the context
  // holds 15 + 300 = 315.
  expect(usageIn(claude.receive(delta))).toMatchObject({ totalTokens: 15, cachedTokens: 300, tokens: 315 });
  const end = {
    type: 'result',
    subtype: 'success',
    total_cost_usd: 0.5,
    modelUsage: { m: { contextWindow: 1_000 } },
  };
  // The result's own usage sets the total, 10 + 50 = 60, but the context stays at the 315 of the
  // last message.
  expect(usageIn(claude.receive({ ...end, usage: { ...usage, output_tokens: 50 } }))).toEqual({
    inputTokens: 10,
    cachedTokens: 300,
    outputTokens: 50,
    totalTokens: 60,
    tokens: 315,
    contextWindow: 1_000,
    cost: 0.5,
  });

  const pi = createPiTurn({ turnId: 't', namespace: 'pi', label: 'Pi', contextWindow: 1_000 });
  const said = (cost: object) => ({
    type: 'message_end',
    message: { role: 'assistant', content: [], usage: { input: 8, output: 2, totalTokens: 10, cost } },
  });
  expect(usageIn(pi.receive(said({ total: 0.1 })))).toMatchObject({
    tokens: 10,
    contextWindow: 1_000,
    cost: 0.1,
  });
  // Models of the user have no price.
  expect(usageIn(pi.receive(said({ total: 0 })))).not.toHaveProperty('cost');
});
