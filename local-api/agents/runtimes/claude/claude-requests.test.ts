/*
 * Checks that an approval for the session covers a later call only when its input is the same too.
 * Requests run through a real turn and live display, and the answers to Claude Code are collected
 * in an array.
 */
import { expect, test } from 'vitest';
import { createLiveDisplay } from '../../transcript/live-display.ts';
import { createClaudeRequests } from './claude-requests.ts';
import { createClaudeTurn } from './claude-turn.ts';

test('whoever allows a tool of a server sees all of its input, and allows nothing else', () => {
  const display = createLiveDisplay();
  const turn = createClaudeTurn('turn');
  display.apply(turn.event('turn.started', {}));
  const answers: object[] = [];
  const requests = createClaudeRequests((record) => answers.push(record), display.apply);
  const ask = (id: number, description: string) => {
    const input = { command: 'create', at: '/etc', description };
    const asked = { tool_name: 'mcp__tasks__change', input };
    requests.ask(
      id,
      asked,
      () => turn,
      () => false,
    );
  };
  ask(1, 'Buy milk');
  const [approval] = display.get().approvals;
  expect(approval!.reason).toContain('"at": "/etc"');
  requests.decide(approval!.requestId, 'acceptForSession');
  ask(2, 'Buy milk');
  // One answer came from the decision, the other at once for the repeated input.
  expect(answers).toHaveLength(2);
  // Another description makes it another call, so it waits unanswered.
  ask(3, 'Buy eggs');
  expect(answers).toHaveLength(2);
});
