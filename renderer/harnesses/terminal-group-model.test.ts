/*
 * Drives the terminal group reducer through short action sequences and checks the sessions and
 * layout that result. Both tests start from `first`, a state with one tab that awaits a choice;
 * they can share it because the reducer returns new objects. `toBe` checks identity, since an
 * unchanged reference is how the reducer tells that nothing happened.
 */
import { expect, test } from 'vitest';
import {
  EMPTY_TERMINAL_GROUPS,
  terminalGroupReducer,
  type TerminalGroupAction,
  type TerminalGroupState,
} from './terminal-group-model.ts';

const act = (state: TerminalGroupState, ...actions: readonly TerminalGroupAction[]) =>
  actions.reduce(terminalGroupReducer, state);
const first = act(EMPTY_TERMINAL_GROUPS, {
  type: 'create-launcher',
  sessionId: 'a',
  groupId: 'g',
});

test('a terminal that cannot start asks again, and one that runs keeps its failure', () => {
  const launch = { type: 'launch', sessionId: 'a', launcherId: 'shell' } as const;
  const fail = { type: 'runtime-status', sessionId: 'a', status: 'error', error: 'No shell.' } as const;
  const run = { type: 'runtime-status', sessionId: 'a', status: 'running', shell: 'zsh' } as const;
  const failed = act(first, launch, fail);
  expect(failed.sessions).toEqual([
    { id: 'a', ordinal: 1, status: 'selecting', launcherId: null, launchError: 'No shell.', shell: null },
  ]);
  const running = act(failed, launch, run);
  // A repeated status, and a launch of a session that isn't selecting, both hand back the same
  // object.
  expect(act(running, run, launch)).toBe(running);
  expect(act(running, fail).sessions[0]).toMatchObject({
    status: 'error',
    launcherId: 'shell',
    shell: 'zsh',
  });
});

test('only one tab of a group waits for a choice, and no number is given twice', () => {
  const again = act(first, { type: 'create-launcher', sessionId: 'b', groupId: 'x' });
  expect(again).toBe(first);
  const lost = {
    type: 'create',
    sessionId: 'b',
    groupId: 'x',
    targetGroupId: 'gone',
    launcherId: 'shell',
  } as const;
  // Group `g` exists, so a create aimed at an unknown group is refused, not sent elsewhere.
  expect(act(first, lost)).toBe(first);
  const { sessions, layout } = act(
    first,
    { type: 'close', itemId: 'a' },
    { type: 'create', sessionId: 'a', groupId: 'h', launcherId: 'shell' },
  );
  // Id `a` is used again, yet the ordinal goes on to 2, as closing doesn't turn the counter back.
  expect(sessions.map(({ ordinal }) => ordinal)).toEqual([2]);
  expect(layout.activeGroupId).toBe('h');
});
