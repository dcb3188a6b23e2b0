/*
 * Drives the store through a fake client whose list names one activity at `a.md`, then feeds it
 * later events by hand through `apply`. Two listeners, one for each file, show who is told of
 * what. Fake timers stand in for the time that a finished activity stays in sight.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AgentActivityEvent } from '#shared/agents/agent-activity.ts';
import { AgentFilePresenceStore } from './agent-file-presence.ts';

const activity = (activityId: string, path: string, more: Partial<AgentActivityEvent> = {}) =>
  ({
    schemaVersion: 1,
    eventId: activityId,
    activityId,
    providerId: 'claude',
    terminalSessionId: 't',
    workspaceRoot: '/garden',
    phase: 'started',
    operation: 'file.read',
    targets: [{ workspaceRelativePath: path, access: 'read', confidence: 'exact' }],
    occurredAt: 1,
    ...more,
  }) as const satisfies AgentActivityEvent;

test('a file shows who is at it, and for a moment who has been', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const store = new AgentFilePresenceStore({
    subscribe: async () => ({ schemaVersion: 1, activities: [activity('one', 'a.md')] }),
    onEvent: () => () => {},
    unsubscribe: () => {},
  });
  const [atA, atB] = [vi.fn(), vi.fn()];
  store.subscribePath('/garden', './a.md', atA);
  store.subscribePath('/garden', 'b.md', atB);
  // Advancing by nothing still lets the promise of `subscribe` settle, so the listed activity is
  // applied before the first look.
  await vi.advanceTimersByTimeAsync(0);
  expect(store.getPathSnapshot('/garden', 'a.md')).toMatchObject({
    primary: { providerLabel: 'Claude Code', kind: 'reading' },
    additionalCount: 0,
  });
  store.apply(activity('two', 'a.md', { operation: 'file.write', providerId: 'codex' }));
  expect(store.getPathSnapshot('/garden', 'a.md')).toMatchObject({
    primary: { kind: 'writing' },
    additionalCount: 1,
  });
  // Listening to `b.md` has brought no call yet, as both activities were at `a.md`.
  expect(atB).not.toHaveBeenCalled();
  expect(store.getPathSnapshot('/another', 'a.md')).toBeNull();

  store.apply(activity('two', 'b.md', { operation: 'file.write' })); // it goes on with another file
  expect(store.getPathSnapshot('/garden', 'a.md')).toMatchObject({
    primary: { kind: 'reading' },
    additionalCount: 0,
  });
  store.apply(activity('two', 'b.md', { phase: 'completed' }));
  expect(store.getPathSnapshot('/garden', 'b.md')).toMatchObject({ primary: { phase: 'completed' } });
  // By now the timer set on completion has run and has taken the activity away.
  vi.advanceTimersByTime(4000);
  expect(store.getPathSnapshot('/garden', 'b.md')).toBeNull();
  store.apply(activity('one', 'a.md', { phase: 'cancelled' }));
  expect(store.getPathSnapshot('/garden', 'a.md')).toBeNull();
  // The calls: `one` is listed, `two` joins, `two` moves to `b.md`, `one` is cancelled. What
  // happened at `b.md` in between adds none.
  expect(atA).toHaveBeenCalledTimes(4);
});
