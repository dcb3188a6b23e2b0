/*
 * Checks by time and path which edits of other agents fall into the latest turn of this one.
 */
import { expect, test } from 'vitest';
import {
  EMPTY_AGENT_DISPLAY,
  type AgentActivity,
  type AgentDisplay,
} from '#shared/agents/contract/display.ts';
import { listOthersEdits } from './others-edits.ts';

function edits(path: string, beganAtMs: number, told: Partial<AgentActivity> = {}): AgentActivity {
  const changes = [{ path, blocks: [], text: '' }];
  const ended = { status: 'completed', durationMs: 5, label: '', output: '' } as const;
  return {
    kind: 'file-change',
    id: path,
    itemId: null,
    turnId: 'now',
    beganAtMs,
    changes,
    ...ended,
    ...told,
  };
}

test('a file belongs to the agent that says it has changed it, while both work', () => {
  const turn = {
    id: 'now',
    workingSinceMs: 100,
    waitingSinceMs: null,
    outcome: 'completed',
    endedAtMs: 200,
  } as const;
  const showing = (...parts: AgentActivity[]): AgentDisplay => ({ ...EMPTY_AGENT_DISPLAY, turn, parts });
  // 'both.md' began at 90, before the turn's 100, and so moves the start of the window to 90.
  // 'before.md' is from an earlier turn and does not count as its own.
  const own = showing(edits('before.md', 50, { turnId: 'earlier' }), edits('both.md', 90));
  // 'early.md' ended at 15, before 90; 'later.md' began after 200; 'refused.md' failed.
  // 'theirs.md' began early but still runs.
  const others = [
    showing(edits('early.md', 10), edits('both.md', 95), edits('before.md', 110)),
    showing(
      edits('refused.md', 120, { status: 'failed' }),
      edits('theirs.md', 20, { status: 'running' }),
      edits('later.md', 201),
    ),
  ];
  expect(listOthersEdits(own, others)).toEqual(['before.md', 'theirs.md']);
});
