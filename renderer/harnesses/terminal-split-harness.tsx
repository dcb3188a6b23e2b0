/*
 * Puts the workbench component over the terminal group model, with placeholders for the terminals,
 * and prints the groups and their active tabs as JSON. Changes from the workbench and from the
 * placeholders meet in one `dispatch`, which runs the reducer, rebuilds the snapshot and tells the
 * listeners. The printed line reads the model's state and the workbench reads the snapshot, both
 * replaced in the same step. A placeholder reports a running or failed start once it's mounted,
 * which moves its session on.
 */
import { useEffect, useEffectEvent, useState, useSyncExternalStore, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { AuxiliaryWorkbench } from '#ui/auxiliary-workbench/auxiliary-workbench.tsx';
import type { WorkbenchItemContribution } from '#ui/auxiliary-workbench/workbench-item.ts';
import { getAuxiliaryWorkbenchGroups } from '#ui/auxiliary-workbench/workbench-model.ts';
import {
  LAUNCHER_KIND,
  type AuxiliaryWorkbenchSnapshot,
  type AuxiliaryWorkbenchStore,
  type WorkbenchItemEntry,
} from '#ui/auxiliary-workbench/workbench-store.ts';
import { FIXTURE_PROJECT } from './fixture-tools.ts';
import { HarnessScreen } from './harness-screen.tsx';
import {
  EMPTY_TERMINAL_GROUPS,
  terminalGroupReducer,
  type TerminalGroupAction,
  type TerminalGroupSession,
  type TerminalGroupState,
} from './terminal-group-model.ts';

/**
 * Held outside the store so that `getSnapshot` returns the same array each time; a fresh one per
 * call would look like a change to a reader that compares by identity.
 */
const RECIPES = [
  { id: 'shell', label: 'Terminal' },
  { id: 'broken', label: 'Broken terminal' },
];

/** Terminals without a shell, in groups of tabs. The line below tells where they are. */
export function TerminalSplitSmokeHarness(): ReactNode {
  const { t } = useLocalization();
  const [{ store, getState }] = useState(() => createTerminalGroupStore(t));
  const state = useSyncExternalStore(store.subscribe, getState);
  const { activeGroupId } = state.layout;
  const groups = getAuxiliaryWorkbenchGroups(state.layout).map(({ id, activeItemId, itemIds }) => {
    return { id, activeSessionId: activeItemId, sessions: itemIds };
  });
  const shown = {
    activeGroupId,
    activeSessionId: groups.find(({ id }) => id === activeGroupId)?.activeSessionId ?? null,
    presentedSessionIds: groups.map(({ activeSessionId }) => activeSessionId),
    groups,
  };
  return (
    <HarnessScreen className="terminal-harness desktop-terminal-split-smoke">
      <section className="desktop-terminal-split-smoke-panel" style={{ width: 920 }}>
        <AuxiliaryWorkbench store={store} isOpen />
      </section>
      <output className="desktop-terminal-split-smoke-output" aria-live="polite">
        {JSON.stringify(shown)}
      </output>
    </HarnessScreen>
  );
}

/** The workbench's own view over another model. */
function createTerminalGroupStore(t: MessageFormatter): {
  readonly store: AuxiliaryWorkbenchStore;
  readonly getState: () => TerminalGroupState;
} {
  const listeners = new Set<() => void>();
  let count = 0;
  // One counter serves all kinds: the first terminal is `smoke-session-1` in `smoke-group-2`, and
  // a second placed right after it gets `smoke-session-3` and `smoke-group-4`. A refused action
  // still uses up its numbers.
  const nextId = (kind: 'session' | 'group' | 'split') => `smoke-${kind}-${(count += 1)}`;
  const place = () => ({ sessionId: nextId('session'), groupId: nextId('group') });
  let state = terminalGroupReducer(EMPTY_TERMINAL_GROUPS, {
    type: 'create',
    launcherId: 'shell',
    ...place(),
  });
  let snapshot = describe();

  // Builds the items from the sessions, not from the layout, where `insert` files them as
  // `terminal` even while a choice is awaited; `toEntry` gives those the launcher's kind.
  function describe(): AuxiliaryWorkbenchSnapshot {
    const entries = state.sessions.map((session) => [session.id, toEntry(session, t)] as const);
    const items = new Map(entries);
    return {
      topology: { ...state.layout, items: entries.map(([, { item }]) => item) },
      items,
      closing: false,
    };
  }

  function dispatch(action: TerminalGroupAction): boolean {
    const next = terminalGroupReducer(state, action);
    if (next === state) return false;
    // State and snapshot are both replaced before the listeners run, because a listener may read
    // them at once.
    state = next;
    snapshot = describe();
    for (const listener of listeners) listener();
    return true;
  }

  const contribution: WorkbenchItemContribution = {
    kind: 'terminal',
    launcherTitle: 'terminal.launcher.title',
    maximumItems: 32,
    minimumSizeOf: () => ({ width: 240, height: 152 }),
    recipes: { subscribe: () => () => {}, getSnapshot: () => RECIPES },
    initialSnapshot: () => ({ title: '', status: 'starting', running: false }),
    // Recipe `broken` shows the failing path: the error arrives while the session is `starting`,
    // the model goes back to `selecting` without a launcher, and the entry takes the launcher's
    // kind with `It is broken.` as its detail. Other recipes run with `zsh`.
    renderItem: ({ item, recipeId, snapshot: { title } }) => (
      <Placeholder
        title={title}
        sessionId={item.id}
        onStart={() =>
          dispatch(
            recipeId === 'broken'
              ? { type: 'runtime-status', sessionId: item.id, status: 'error', error: 'It is broken.' }
              : { type: 'runtime-status', sessionId: item.id, status: 'running', shell: 'zsh' },
          )
        }
      />
    ),
    decideClose: () => ({ kind: 'close' }),
    close: async () => true,
  };
  const ignore = (): void => {};
  const store: AuxiliaryWorkbenchStore = {
    context: FIXTURE_PROJECT,
    contributions: [contribution],
    contributionOf: (kind) => (kind === 'terminal' ? contribution : null),
    getSnapshot: () => snapshot,
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    dispatch(action) {
      switch (action.type) {
        // Refused because the model's own `create` has another shape and needs a launcher; new
        // terminals come through the `create` method below.
        case 'create':
        case 'replace-item':
          return false;
        // The workbench makes up ids at random; who drives the screen knows these beforehand.
        case 'split-item':
          return dispatch({ ...action, newGroupId: nextId('group'), splitId: nextId('split') });
        case 'move-group':
          return dispatch({ ...action, splitId: nextId('split') });
        default:
          return dispatch(action);
      }
    },
    canCreate: () => true,
    // The option `launcherId` holds the id of a waiting session, not of a recipe. Given one, that
    // session is launched in its tab; without it, a new session is created. A missing recipe means
    // `shell`.
    create(_, recipeId, { launcherId: sessionId = null } = {}) {
      const launcherId = recipeId ?? 'shell';
      const isBegun =
        sessionId === null
          ? dispatch({ type: 'create', launcherId, ...place() })
          : dispatch({ type: 'launch', sessionId, launcherId });
      // `dispatch` has already replaced `state`, and `insert` appends, so the last session is the
      // new one. `null` tells that the model refused.
      return isBegun ? (sessionId ?? state.sessions.at(-1)!.id) : null;
    },
    // Starts a shell in the given group straight away, without a choice.
    showLauncher: (targetGroupId) =>
      void dispatch({ type: 'create', launcherId: 'shell', ...place(), targetGroupId }),
    itemContext(itemId) {
      const entry = snapshot.items.get(itemId);
      return entry ? { ...entry, project: FIXTURE_PROJECT, updateSnapshot: ignore, openItem: ignore } : null;
    },
    setClosing: ignore,
    dispose: () => listeners.clear(),
  };
  return { store, getState: () => state };
}

/**
 * A failed start puts its error in `detail`; otherwise the shell stands there, which is `null`
 * until the terminal has reported one.
 */
function toEntry(session: TerminalGroupSession, t: MessageFormatter): WorkbenchItemEntry {
  const { id, ordinal, status, launcherId, launchError, shell } = session;
  const title = t('terminal.sessionTitle', { number: ordinal });
  return {
    item: { id, kind: status === 'selecting' ? LAUNCHER_KIND : 'terminal' },
    recipeId: launcherId,
    target: null,
    snapshot: { title, status, running: false, detail: launchError ?? shell },
  };
}

interface PlaceholderProps {
  readonly title: string;
  readonly sessionId: string;
  readonly onStart: () => void;
}

function Placeholder({ title, sessionId, onStart }: PlaceholderProps): ReactNode {
  // The effect event reaches the latest `onStart` without being a dependency, so the new closures
  // of later renders don't start the terminal again.
  const start = useEffectEvent(onStart);
  useEffect(() => start(), []); // a terminal does so once
  return (
    <div className="terminal-harness-session desktop-terminal-split-smoke-session">
      <strong>{title}</strong>
      <span>{sessionId}</span>
    </div>
  );
}
