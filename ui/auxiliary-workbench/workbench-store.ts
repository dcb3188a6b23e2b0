/*
 * Holds the state of the workbench for one project, changes it through the reducer and tells its
 * listeners. Changes go through commit, which sets the state, writes the layout to the page's
 * storage, keeps the tabs that can come back and then notifies. At the start a stored layout is
 * read back; without one, the tabs kept from the project's last time are created anew. The headers
 * are not stored: initialSnapshotOf rebuilds them from kind, recipe and target.
 */
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import { fieldsOf, isFields, parseFields, usableText } from '#shared/fields.ts';
import { createKeptEntries } from '../core/kept-entries.ts';
import type { Unsubscribe } from '#shared/unsubscribe.ts';
import type {
  WorkbenchItemContext,
  WorkbenchItemContribution,
  WorkbenchItemSnapshot,
} from './workbench-item.ts';
import {
  auxiliaryWorkbenchReducer,
  EMPTY_AUXILIARY_WORKBENCH,
  getAuxiliaryWorkbenchGroups,
  type AuxiliaryWorkbenchAction,
  type AuxiliaryWorkbenchItem,
  type AuxiliaryWorkbenchState,
} from './workbench-model.ts';

/*
 * The tabs of one open project: where they stand, and what their headers say. The layout outlives a reload and a crash of
 * the page, and so does what runs in the tabs.
 */

export interface AuxiliaryWorkbenchSnapshot {
  readonly topology: AuxiliaryWorkbenchState;
  /**
   * By item id. After a dispatch it holds exactly the items of `topology`.
   */
  readonly items: ReadonlyMap<string, WorkbenchItemEntry>;
  /** The project is being closed: nothing more begins. */
  readonly closing: boolean;
}

export interface WorkbenchItemEntry {
  readonly item: AuxiliaryWorkbenchItem;
  readonly recipeId: string | null;
  readonly target: string | null;
  readonly snapshot: WorkbenchItemSnapshot;
}

/** Where a new tab comes, and what it goes on with. */
interface CreationOptions {
  /**
   * The tab to be replaced by the new one. If it is gone by then, the tab is added to the group
   * instead.
   */
  readonly launcherId?: string | null;
  readonly groupId?: string;
  readonly target?: string | null;
}

interface StoreOptions {
  readonly context: ProjectSessionContext;
  readonly contributions: readonly WorkbenchItemContribution[];
  /** Of this page, gone with its window. */
  readonly storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
}

/** A tab that comes back with its project. */
interface KeptTab {
  readonly kind: string;
  /**
   * The lasting recipe from the tab's snapshot, which need not be the one it began with.
   */
  readonly recipeId: string;
  /**
   * The resource the tab showed; it becomes the target when the tab is created again.
   */
  readonly target: string;
  readonly title: string;
  /** The one that the user was at. */
  readonly isActive: boolean;
}
/**
 * Kept by the project's root path, whereas the layout is stored by generation. A new generation
 * finds no layout and falls back on these.
 */
const keptTabs = createKeptEntries<readonly KeptTab[]>('marrovek.workbench-tabs', 50);

export const LAUNCHER_KIND = 'launcher';
/**
 * Also serves a kind for which there is no contribution.
 */
const LAUNCHER_SNAPSHOT: WorkbenchItemSnapshot = { title: '', status: 'selecting', running: false };

export type AuxiliaryWorkbenchStore = ReturnType<typeof createAuxiliaryWorkbenchStore>;

export function createAuxiliaryWorkbenchStore({ context, contributions, storage }: StoreOptions) {
  const storageKey = `marrovek-auxiliary-workbench:${context.generation}`;
  const listeners = new Set<() => void>();
  // Read before the first commit, which writes under this key; whether it was null decides below
  // if kept tabs are brought back.
  const stored = storage.getItem(storageKey);
  const keptBefore = keptTabs.get(context.rootPath);
  const tabsBefore = Array.isArray(keptBefore) ? keptBefore : [];
  // initialSnapshotOf is already called here, so `tabsBefore` has to be set above this line.
  let state: AuxiliaryWorkbenchSnapshot = { ...readStored(stored, initialSnapshotOf), closing: false };
  // A stored layout wins, even an empty one: somebody who closed the tabs and reloads does not get
  // them back.
  if (stored === null) {
    let activeId: string | null = null;
    // Each creation commits and may rewrite the kept tabs, but the loop walks the list read
    // beforehand.
    for (const { kind, recipeId, target, isActive } of tabsBefore) {
      // Null for a kind without a contribution or beyond its maximum; such a tab is passed over.
      const id = contributionOf(kind) && create(kind, recipeId, { target });
      if (isActive) activeId = id;
    }
    // Each new tab takes the front, so the one the user was at is activated only after the last.
    if (activeId !== null) dispatch({ type: 'activate', itemId: activeId });
  }

  /** What is closed with its project comes back with it. */
  function keepTabs(): void {
    // Tabs closed along with the project must not shrink the list, so it stays as it was before
    // closing began.
    if (state.closing) return;
    const { activeGroupId } = state.topology;
    const group = getAuxiliaryWorkbenchGroups(state.topology).find((each) => each.id === activeGroupId);
    const tabs = state.topology.items.flatMap(({ id, kind }): KeptTab[] => {
      const { title = '', resourceId, lastingRecipeId } = state.items.get(id)?.snapshot ?? {};
      // Only a tab with both a resource and a recipe to reopen it is kept; a launcher, whose
      // snapshot has neither, is not.
      return resourceId && lastingRecipeId
        ? [
            {
              kind,
              recipeId: lastingRecipeId,
              target: resourceId,
              title,
              isActive: id === group?.activeItemId,
            },
          ]
        : [];
    });
    const known = keptTabs.get(context.rootPath) ?? [];
    // Runs on each commit, also when a header changes, so it writes only if the list differs. An
    // empty list is passed on as undefined.
    if (JSON.stringify(known) !== JSON.stringify(tabs)) {
      keptTabs.keep(context.rootPath, tabs.length > 0 ? tabs : undefined);
    }
  }

  // Listeners come last, so that what they read is already the new state.
  function commit(next: Partial<AuxiliaryWorkbenchSnapshot>): void {
    state = { ...state, ...next };
    // Only how a tab began is written, not its snapshot, which is made afresh on reading.
    const starts = [...state.items].map(([id, { recipeId, target }]) => [id, { recipeId, target }] as const);
    try {
      storage.setItem(
        storageKey,
        JSON.stringify({ topology: state.topology, starts: Object.fromEntries(starts) }),
      );
    } catch {
      // A full storage costs the layout after a reload, nothing else.
    }
    keepTabs();
    for (const listener of listeners) listener();
  }

  // True if the layout changed. add relies on this to learn whether its item found a place.
  function dispatch(action: AuxiliaryWorkbenchAction): boolean {
    const topology = auxiliaryWorkbenchReducer(state.topology, action);
    if (topology === state.topology) return false;
    // Rebuilt from the layout, so entries of closed tabs fall away. An item without an entry gets
    // one with neither recipe nor target.
    const items = new Map(
      topology.items.map((item) => [item.id, state.items.get(item.id) ?? entryOf(item, null, null)]),
    );
    commit({ topology, items });
    return true;
  }

  function contributionOf(kind: string): WorkbenchItemContribution | null {
    return contributions.find((contribution) => contribution.kind === kind) ?? null;
  }

  /** One that comes back is as it was, though nothing may begin in it until somebody looks. */
  function initialSnapshotOf(
    kind: string,
    recipeId: string | null,
    target: string | null,
  ): WorkbenchItemSnapshot {
    const snapshot = contributionOf(kind)?.initialSnapshot(recipeId, context) ?? LAUNCHER_SNAPSHOT;
    // Matched by kind and target, so this works for kept tabs created anew as well as for those
    // read from a stored layout.
    const before = tabsBefore.find((tab) => tab.kind === kind && tab.target === target);
    if (!before) return snapshot;
    const { title, recipeId: lastingRecipeId } = before;
    // The snapshot carries the resource and the lasting recipe from the start, so keepTabs keeps
    // the tab again even if nobody looks at it this time.
    return { ...snapshot, title, status: 'idle', resourceId: target, lastingRecipeId };
  }

  function entryOf(
    item: AuxiliaryWorkbenchItem,
    recipeId: string | null,
    target: string | null,
  ): WorkbenchItemEntry {
    return { item, recipeId, target, snapshot: initialSnapshotOf(item.kind, recipeId, target) };
  }

  function canCreate(kind: string): boolean {
    const count = state.topology.items.filter((item) => item.kind === kind).length;
    // A kind without a contribution may have one tab.
    return !state.closing && count < (contributionOf(kind)?.maximumItems ?? 1);
  }

  /** In the place of the launcher from which it was chosen, else at the end of the group. */
  function create(kind: string, recipeId: string | null, options: CreationOptions = {}): string | null {
    return canCreate(kind) ? add(kind, recipeId, options) : null;
  }

  // Leaves the maximum to create. showLauncher comes here directly, so each group can have a
  // launcher of its own.
  function add(
    kind: string,
    recipeId: string | null,
    { launcherId = null, groupId, target = null }: CreationOptions,
  ): string | null {
    const id = crypto.randomUUID();
    const item = { id, kind };
    const entry = entryOf(item, recipeId, target);
    // The entry must be there before dispatch, which would otherwise make one without recipe and
    // target. No listener is told until the commit that follows.
    state = { ...state, items: new Map(state.items).set(id, entry) };
    // If the launcher was closed meanwhile, replacing changes nothing and returns false, and the
    // item is created in the group instead.
    const isPlaced =
      (launcherId !== null && dispatch({ type: 'replace-item', itemId: launcherId, item })) ||
      dispatch({ type: 'create', item, groupId: groupId ?? null, newGroupId: crypto.randomUUID() });
    return isPlaced ? id : null;
  }

  /** The group's launcher, if it has one already. */
  function showLauncher(groupId?: string): void {
    const groups = getAuxiliaryWorkbenchGroups(state.topology);
    const group = groups.find(({ id }) => id === (groupId ?? state.topology.activeGroupId));
    // Looked for in this group only; a launcher in another group does not count.
    const open = state.topology.items.find(
      ({ id, kind }) => kind === LAUNCHER_KIND && group?.itemIds.includes(id),
    );
    if (open) dispatch({ type: 'activate', itemId: open.id });
    else add(LAUNCHER_KIND, null, groupId === undefined ? {} : { groupId });
  }

  function updateSnapshot(itemId: string, snapshot: WorkbenchItemSnapshot): void {
    const entry = state.items.get(itemId);
    // A report for a tab closed meanwhile is dropped. An equal one is too, so that a kind may
    // report as often as it likes without waking the listeners.
    if (!entry || JSON.stringify(entry.snapshot) === JSON.stringify(snapshot)) return;
    commit({ items: new Map(state.items).set(itemId, { ...entry, snapshot }) });
  }

  // Names no launcher and no group, so the tab goes to the end of the active group.
  function openItem(kind: string, recipeId: string, target: string | null = null): void {
    void create(kind, recipeId, { target });
  }

  // A new object on each call, with the entry as it stands now. Its updateSnapshot goes by id, so
  // it still reaches the current state when the object is old.
  function itemContext(itemId: string): WorkbenchItemContext | null {
    const entry = state.items.get(itemId);
    return (
      (entry && {
        ...entry,
        project: context,
        updateSnapshot: (snapshot) => updateSnapshot(itemId, snapshot),
        openItem,
      }) ??
      null
    );
  }

  return Object.freeze({
    context,
    contributions,
    contributionOf,
    // The same object until something changes, so readers can compare by identity.
    getSnapshot: () => state,
    subscribe(listener: () => void): Unsubscribe {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    dispatch,
    canCreate,
    create,
    showLauncher,
    itemContext,
    setClosing(closing: boolean): void {
      // Taking `closing` back commits too, and keepTabs then resumes with the tabs that are open.
      if (closing !== state.closing) commit({ closing });
    },
    /** The project has been closed: nothing of it comes back. */
    dispose(): void {
      // Only the layout of this generation is removed; the tabs kept by root path stay for the
      // next opening.
      listeners.clear();
      storage.removeItem(storageKey);
    },
  });
}

type StoredState = Pick<AuxiliaryWorkbenchSnapshot, 'topology' | 'items'>;

/** Whatever cannot be read counts as an empty workbench. */
function readStored(
  text: string | null,
  initialSnapshot: (kind: string, recipeId: string | null, target: string | null) => WorkbenchItemSnapshot,
): StoredState {
  const stored = parseFields(text);
  // The cast tests nothing. The check below asks for a list of items and a root with fields before
  // the layout is used.
  const topology = fieldsOf(stored?.['topology']) as unknown as AuxiliaryWorkbenchState;
  const starts = fieldsOf(stored?.['starts']);
  if (!Array.isArray(topology.items) || !isFields(topology.root)) {
    return { topology: EMPTY_AUXILIARY_WORKBENCH, items: new Map() };
  }
  // Each item gets its entry here, so that layout and entries agree from the start.
  const entries = topology.items.map((item): [string, WorkbenchItemEntry] => {
    const start = fieldsOf(starts[item.id]);
    const [recipeId, target] = [usableText(start['recipeId']), usableText(start['target'])];
    return [item.id, { item, recipeId, target, snapshot: initialSnapshot(item.kind, recipeId, target) }];
  });
  return { topology, items: new Map(entries) };
}
