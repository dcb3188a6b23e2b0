/*
 * Drives the presence store with hand-made events and a fake clock, and follows two activities as
 * they read, write, move on and leave. Each step builds on the events applied before it, so their
 * order matters.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AgentActivityEvent } from '#shared/agent-activity/agent-activity.ts';
import { createFilePresence } from './agent-file-presence.ts';

const activity = (activityId: string, path: string, more: Partial<AgentActivityEvent> = {}) =>
  ({
    activityId,
    providerId: 'claude',
    workspaceRoot: '/garden',
    phase: 'started',
    operation: 'file.read',
    files: [path],
    occurredAt: 1,
    ...more,
  }) as const satisfies AgentActivityEvent;

test('a file shows who is at it, and for a moment who has been', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const store = createFilePresence({
    subscribeAgentActivity: async () => [activity('one', 'a.md')],
    onAgentActivityEvent: () => () => {},
  });
  const [atA, atB] = [vi.fn(), vi.fn()];
  // Subscribed as './a.md' but read as 'a.md' below: both spellings have to lead to the same key.
  store.subscribe('/garden', './a.md', atA);
  store.subscribe('/garden', 'b.md', atB);
  // Advancing by zero lets the promise of the running activities settle, so 'one' is applied
  // before the first check.
  await vi.advanceTimersByTimeAsync(0);
  expect(store.get('/garden', 'a.md')).toMatchObject({ agent: 'Claude Code', kind: 'reading', others: 0 });
  store.apply(activity('two', 'a.md', { operation: 'file.write', providerId: 'codex' }));
  expect(store.get('/garden', 'a.md')).toMatchObject({ kind: 'writing', others: 1 });
  expect(atB).not.toHaveBeenCalled();
  expect(store.get('/another', 'a.md')).toBeNull();

  store.apply(activity('two', 'b.md', { operation: 'file.write' })); // it goes on with another file
  expect(store.get('/garden', 'a.md')).toMatchObject({ kind: 'reading', others: 0 });
  store.apply(activity('two', 'b.md', { phase: 'completed' }));
  expect(store.get('/garden', 'b.md')).toMatchObject({ isOver: true });
  vi.advanceTimersByTime(4000);
  expect(store.get('/garden', 'b.md')).toBeNull();
  store.apply(activity('one', 'a.md', { phase: 'cancelled' }));
  expect(store.get('/garden', 'a.md')).toBeNull();
  // The four calls are 'one' arriving, 'two' starting to write, 'two' leaving for b.md and 'one'
  // being cancelled. What happens to b.md alone adds none.
  expect(atA).toHaveBeenCalledTimes(4);
});
