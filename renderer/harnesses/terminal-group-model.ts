/*
 * Reduces actions on terminal tabs to a new state and keeps two things in step: the layout, which
 * the workbench reducer works out, and the list of sessions. Creating goes through `insert`, which
 * changes both; launches and status reports change a single session; the remaining actions go to
 * the workbench reducer, after which sessions without an item in the layout are dropped. A session
 * that awaits a choice goes from selecting to starting on launch, and back to selecting if that
 * start fails.
 */
import type { TerminalStatus } from '../terminals/terminal-session.ts';
import {
  auxiliaryWorkbenchReducer,
  EMPTY_AUXILIARY_WORKBENCH,
  getActiveAuxiliaryWorkbenchGroup,
  getAuxiliaryWorkbenchGroups,
  type AuxiliaryWorkbenchAction,
  type AuxiliaryWorkbenchState,
} from '#ui/auxiliary-workbench/workbench-model.ts';

/** Terminals in groups of tabs. How the groups lie is the workbench's own model; this one adds how each terminal begins. */
export interface TerminalGroupState {
  /** In the order in which they were made. */
  readonly sessions: readonly TerminalGroupSession[];
  readonly layout: AuxiliaryWorkbenchState;
  /** Of the next terminal; no number is given twice. */
  readonly nextOrdinal: number;
}

export interface TerminalGroupSession {
  readonly id: string;
  readonly ordinal: number;
  /** "selecting": the user has yet to choose what it begins with. */
  readonly status: 'selecting' | TerminalStatus;
  readonly launcherId: string | null;
  /** Why the last start failed. */
  readonly launchError: string | null;
  readonly shell: string | null;
}

interface SessionPlace {
  readonly sessionId: string;
  /** Names the first group of all. */
  readonly groupId: string;
  /**
   * Left out, it means the active group when a waiting tab is looked for, and reaches the
   * workbench reducer as `null` when a tab is inserted.
   */
  readonly targetGroupId?: string | undefined;
}

/**
 * The workbench's own `create` and `replace-item` are taken out, since they could change the items
 * without a matching session.
 */
export type TerminalGroupAction =
  | Exclude<AuxiliaryWorkbenchAction, { type: 'create' | 'replace-item' }>
  | (SessionPlace & { readonly type: 'create'; readonly launcherId: string })
  /** Goes to the tab of the group in which a choice is already awaited, if there is one. */
  | (SessionPlace & { readonly type: 'create-launcher' })
  | { readonly type: 'launch'; readonly sessionId: string; readonly launcherId: string }
  | StatusAction;

interface StatusAction {
  readonly type: 'runtime-status';
  readonly sessionId: string;
  readonly status: TerminalStatus;
  readonly shell?: string | null;
  readonly error?: string;
}

export const EMPTY_TERMINAL_GROUPS: TerminalGroupState = {
  sessions: [],
  layout: EMPTY_AUXILIARY_WORKBENCH,
  nextOrdinal: 1,
};

/** The same state comes back when nothing has changed. */
export function terminalGroupReducer(
  state: TerminalGroupState,
  action: TerminalGroupAction,
): TerminalGroupState {
  switch (action.type) {
    case 'create':
      return insert(state, action, { status: 'starting', launcherId: action.launcherId });
    case 'create-launcher': {
      const waiting = findWaiting(state, action.targetGroupId);
      return waiting === undefined
        ? insert(state, action, { status: 'selecting', launcherId: null })
        : terminalGroupReducer(state, { type: 'activate', itemId: waiting });
    }
    // Only a waiting session can be launched; in any other status nothing changes, so a second
    // launch doesn't restart a terminal.
    case 'launch': {
      const { launcherId } = action;
      return changeSession(state, action.sessionId, (session) =>
        session.status === 'selecting'
          ? { ...session, launcherId, launchError: null, status: 'starting' }
          : session,
      );
    }
    case 'runtime-status':
      return changeSession(state, action.sessionId, (session) => follow(session, action));
    default: {
      const layout = auxiliaryWorkbenchReducer(state.layout, action);
      if (layout === state.layout) return state;
      // Closing is noticed by its effect: the layout no longer has the item, so its session goes
      // too. `nextOrdinal` stays, which is why the terminal made after closing number 1 is number
      // 2.
      const isOpen = ({ id }: TerminalGroupSession) => layout.items.some((item) => item.id === id);
      return { ...state, layout, sessions: state.sessions.filter(isOpen) };
    }
  }
}

function findWaiting({ layout, sessions }: TerminalGroupState, groupId?: string): string | undefined {
  const group =
    groupId === undefined
      ? getActiveAuxiliaryWorkbenchGroup(layout)
      : getAuxiliaryWorkbenchGroups(layout).find(({ id }) => id === groupId);
  const isWaiting = (itemId: string) =>
    sessions.some(({ id, status }) => id === itemId && status === 'selecting');
  return group?.itemIds.find(isWaiting);
}

function insert(
  state: TerminalGroupState,
  { sessionId: id, groupId: newGroupId, targetGroupId }: SessionPlace,
  start: Pick<TerminalGroupSession, 'status' | 'launcherId'>,
): TerminalGroupState {
  const groups = getAuxiliaryWorkbenchGroups(state.layout);
  // A named group that is gone refuses the insert while other groups exist. With no groups left,
  // the insert goes on.
  const isLost = targetGroupId !== undefined && groups.every((group) => group.id !== targetGroupId);
  if (isLost && groups.length > 0) return state;
  const layout = auxiliaryWorkbenchReducer(state.layout, {
    type: 'create',
    item: { id, kind: 'terminal' },
    groupId: targetGroupId ?? null,
    newGroupId,
  });
  // The layout may turn the item down; returning here uses up no ordinal and leaves no session
  // without a tab.
  if (layout === state.layout) return state;
  const session = { id, ordinal: state.nextOrdinal, ...start, launchError: null, shell: null };
  return { sessions: [...state.sessions, session], layout, nextOrdinal: state.nextOrdinal + 1 };
}

/** One that can't be started asks again what it should begin with. */
function follow(
  session: TerminalGroupSession,
  { status, shell = session.shell, error }: StatusAction,
): TerminalGroupSession {
  // Holds only for a start. A running terminal that reports an error keeps its launcher and shell,
  // and just its status changes.
  if (status === 'error' && session.status === 'starting') {
    return { ...session, launcherId: null, launchError: error ?? null, shell: null, status: 'selecting' };
  }
  // An omitted `shell` has already become the session's own through the default, so a repeated
  // `running` without one counts as the same. An explicit `null` doesn't trigger the default and
  // clears it.
  const isSame = session.status === status && session.shell === shell && session.launchError === null;
  return isSame ? session : { ...session, launchError: null, shell, status };
}

function changeSession(
  state: TerminalGroupState,
  sessionId: string,
  change: (session: TerminalGroupSession) => TerminalGroupSession,
): TerminalGroupState {
  // `map` makes a new array even when nothing changed, so the entries are compared by identity; an
  // unknown id or an untouched session gives back the old state.
  const sessions = state.sessions.map((session) => (session.id === sessionId ? change(session) : session));
  return sessions.some((session, index) => session !== state.sessions[index])
    ? { ...state, sessions }
    : state;
}
