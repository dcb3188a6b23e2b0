/*
 * Draws the topology of a workbench store as split groups of tabs and turns drags, keys and
 * presses into actions for that store. Groups only provide a slot for the host element of their
 * active tab, while the content of every tab is rendered through a portal into its own host. State
 * therefore flows from the store's snapshot to the layout and back as dispatched actions. Focus is
 * handled apart from that: a counter asks the focused tab to take the keys, and closing a tab
 * decides afterwards who gets them.
 */
import {
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
  type FocusEvent,
  type PointerEvent,
  type ReactNode,
} from 'react';
import { createPortal, flushSync } from 'react-dom';
import { useLocalization } from '#localization/localization-provider.tsx';
import { describeError } from '#shared/describe-error.ts';
import {
  workbenchSplitNodeMinimumSize,
  workbenchSplitRatioBounds,
} from '../core/split-tree/split-tree-constraints.ts';
import type { WorkbenchSplitDropEdge } from '../core/split-tree/split-drop-geometry.ts';
import { TEXT } from '../kit/controls/stay-in-text.ts';
import { focusQuietly } from '../kit/overlays/focus.ts';
import { PaneSlot, SplitLayout, usePaneHosts } from '../kit/panes/split-layout.tsx';
import { useMoveDrag } from '../kit/panes/use-move-drag.ts';
import './auxiliary-workbench.css';
import { ItemBoundary } from './item-boundary.tsx';
import { WorkbenchLauncher } from './launcher/workbench-launcher.tsx';
import { panelElementId, tabElementId, TabStrip, type TabStripActions } from './tabs/tab-strip.tsx';
import { useItemClose, WorkbenchFailure } from './use-item-close.tsx';
import {
  actionOfWorkbenchDrop,
  findWorkbenchDrop,
  type WorkbenchDragSource,
  type WorkbenchDropIntent,
} from './workbench-drop.ts';
import {
  getActiveAuxiliaryWorkbenchGroup,
  getAuxiliaryWorkbenchGroups,
  type AuxiliaryWorkbenchAction,
  type AuxiliaryWorkbenchGroup,
  type AuxiliaryWorkbenchSplit,
} from './workbench-model.ts';
import { LAUNCHER_KIND, type AuxiliaryWorkbenchStore } from './workbench-store.ts';

interface AuxiliaryWorkbenchProps {
  readonly store: AuxiliaryWorkbenchStore;
  /** False while its pane is closed. */
  readonly isOpen: boolean;
  /** Offered when a tab cannot be closed: what runs in it can also be ended elsewhere. */
  readonly onManage?: (() => void) | undefined;
}

/**
 * In pixels. It counts towards the minimum size of nested splits and the bounds of their ratios.
 */
const DIVIDER_SIZE = 1;
/**
 * The minimum for an item whose kind has no contribution.
 */
const LAUNCHER_SIZE = { width: 220, height: 100 };

/**
 * Terminals, conversations with agents and whatever else runs beside the documents of a project. Each tab is drawn into an
 * element of its own, which the layout only moves: it keeps running wherever it goes, in sight or not.
 */
export function AuxiliaryWorkbench({ store, isOpen, onManage }: AuxiliaryWorkbenchProps): ReactNode {
  const { t, direction: textDirection } = useLocalization();
  const area = useRef<HTMLDivElement>(null);
  const workbench = useSyncExternalStore(store.subscribe, store.getSnapshot);
  const { topology } = workbench;
  const groups = getAuxiliaryWorkbenchGroups(topology);
  // Handed to every tab. Only its change matters: it lets a tab that is already the focused one
  // take the keys once more.
  const [focusRequest, setFocusRequest] = useState(0);
  /** The last tab that could not be drawn, until somebody has taken note. */
  const [undrawn, setUndrawn] = useState<{ readonly itemId: string; readonly detail: string } | null>(null);
  // Shared by the boundaries of all tabs. Raising it has content that failed drawn again.
  const [attempt, setAttempt] = useState(0);
  const hosts = usePaneHosts(topology.items, 'desktop-terminal-session-host');

  // Runs after every render, as the hosts follow the topology. `:scope >` limits the removal to
  // hosts lying directly in the area, so those inside a group's slot are not touched here. Hosts
  // that are in no document yet are appended to the area, where they stay until a group shows
  // them.
  useLayoutEffect(() => {
    const kept = new Set(hosts.values());
    for (const host of area.current!.querySelectorAll<HTMLElement>(
      ':scope > .desktop-terminal-session-host',
    )) {
      if (!kept.has(host)) host.remove(); // its tab has closed
    }
    // A tab that nobody has seen yet also needs the styles of the page.
    area.current!.append(...[...kept].filter((host) => !host.isConnected));
  });

  /** Whoever takes a tab goes on in it. */
  function turnTo(action: AuxiliaryWorkbenchAction): void {
    store.dispatch(action);
    setFocusRequest(focusRequest + 1);
  }

  // Contributions state the size of their content only, so the height of the tab strip is added:
  // content of 60 under a strip of 30 needs 90. The first strip found stands for all of them, and
  // before one is drawn it counts as 0.
  function minimumSizeOf(itemId: string) {
    const contribution = store.contributionOf(workbench.items.get(itemId)?.item.kind ?? '');
    const { width, height } = contribution?.minimumSizeOf(itemId) ?? LAUNCHER_SIZE;
    const tabs = area.current?.querySelector<HTMLElement>('.desktop-terminal-subheader');
    return { width, height: height + (tabs?.offsetHeight ?? 0) };
  }
  const drag = useMoveDrag<WorkbenchDragSource, WorkbenchDropIntent>({
    kind: 'terminal-tab-move',
    labelOf: ({ title }) => title,
    // Takes the topology from the store and not from the last render, so the drop is judged by the
    // current groups.
    findIntent: (x, y, source) =>
      findWorkbenchDrop(store.getSnapshot().topology, source, { x, y }, minimumSizeOf),
    onDrop(source, intent) {
      const action = actionOfWorkbenchDrop(source, intent, textDirection);
      if (action) turnTo(action);
    },
  });

  /** Whoever closes a tab while writing in a document writes on there, and not in the terminal that shows then. */
  const textBeside = useRef<HTMLElement>(null);
  /** The focus would go with the tab: it moves to the one that shows then, or to what can be started. */
  const close = useItemClose(store, (itemId) => {
    const text = textBeside.current;
    // The tab that shows then must not even take the keys for a moment: the text would lose its caret, or close.
    area.current?.toggleAttribute('inert', text !== null);
    // The new tab has to be drawn before the next lines run. With a delayed render, `inert` would
    // be gone before that tab reaches for the focus, and `document.activeElement` would still be
    // the old element.
    flushSync(() => store.dispatch({ type: 'close', itemId }));
    area.current?.removeAttribute('inert');
    if (text) focusQuietly(text);
    // The focus falls back to the body when its element is removed. If it is anywhere else,
    // somebody holds it and keeps it.
    if (document.activeElement !== document.body) return;
    // Asks the store again, since the `topology` of this render still contains the closed tab.
    const next = getActiveAuxiliaryWorkbenchGroup(store.getSnapshot().topology)?.activeItemId;
    const target =
      next === undefined
        ? area.current?.querySelector<HTMLElement>('button:enabled')
        : document.getElementById(tabElementId(next));
    target?.focus({ preventScroll: true });
  });

  const actions: TabStripActions = {
    // `activate` only shows a tab, whereas `enter` also asks it to take the focus.
    activate: (itemId) => store.dispatch({ type: 'activate', itemId }),
    enter: (itemId) => turnTo({ type: 'activate', itemId }),
    close(itemId) {
      // Noted before the request, because a confirmation may move the focus. Only a text outside
      // the workbench counts, and each request overwrites what the one before it noted.
      const focused = document.activeElement as HTMLElement;
      textBeside.current = focused.matches(TEXT) && !area.current!.contains(focused) ? focused : null;
      close.requestClose(itemId);
    },
    create: store.showLauncher,
    // Splitting without a pointer is expressed as a drop of the tab on an edge of its own group,
    // so both ways share the same rules. An action may be refused here as well, and then nothing
    // happens.
    split(itemId: string, edge: WorkbenchSplitDropEdge) {
      const group = groups.find(({ itemIds }) => itemIds.includes(itemId));
      if (!group) return;
      const title = '';
      const intent = { targetGroupId: group.id, allowed: true, edge };
      const action = actionOfWorkbenchDrop({ kind: 'tab', itemId, title }, intent, textDirection);
      if (action) turnTo(action);
    },
  };

  /** The group in which the user works is the active one. Keys that only pass its tabs change nothing. */
  function followUser({ target }: FocusEvent | PointerEvent): void {
    // React passes events from a portal up to this component, but `closest` follows the real
    // document, where the host lies inside its group's content. A target in a tab strip or in a
    // hidden host has no such ancestor, so no group is found and the active one stays.
    const content = (target as Element).closest<HTMLElement>('[data-terminal-content-drop-group-id]');
    const group = groups.find(({ id }) => id === content?.dataset['terminalContentDropGroupId']);
    if (group && group.id !== topology.activeGroupId) actions.activate(group.activeItemId);
  }

  // A group needs as much room as its active tab, so the tabs behind it do not limit the divider.
  // The size is measured along the split: the width for a horizontal one, the height otherwise.
  function boundsOf(split: AuxiliaryWorkbenchSplit, container: HTMLElement) {
    const [first, second] = [split.first, split.second].map((node) =>
      workbenchSplitNodeMinimumSize(node, ({ activeItemId }) => minimumSizeOf(activeItemId), DIVIDER_SIZE),
    );
    const isHorizontal = split.direction === 'horizontal';
    const size = isHorizontal ? container.clientWidth : container.clientHeight;
    return workbenchSplitRatioBounds(split.direction, size, DIVIDER_SIZE, first!, second!);
  }

  const titleOf = (itemId: string) => workbench.items.get(itemId)?.snapshot.title ?? '';

  const drawGroup = (group: AuxiliaryWorkbenchGroup) => {
    const { intent, source } = drag;
    // An intent without an edge gets no preview over the content, and one with an edge gets it
    // only in the group it targets.
    const edge = intent && 'edge' in intent && intent.targetGroupId === group.id ? intent.edge : null;
    // Set only when the whole group is dragged, not for a single tab. The `|| undefined` below
    // leaves an attribute out entirely, where false would be written as text.
    const isMoving = source?.kind === 'group' && source.groupId === group.id;
    return (
      <section
        key={group.id}
        className="desktop-terminal-tab-group"
        data-terminal-group-pane-id={group.id}
        data-focused={(groups.length > 1 && group.id === topology.activeGroupId) || undefined}
        data-move-source={isMoving || undefined}
      >
        <TabStrip group={group} workbench={workbench} drag={drag} actions={actions} />
        <div
          className="desktop-terminal-tab-group-content"
          role="tabpanel"
          id={panelElementId(group.activeItemId)}
          aria-labelledby={tabElementId(group.activeItemId)}
          data-terminal-content-drop-group-id={group.id}
        >
          <PaneSlot host={hosts.get(group.activeItemId)} parkingSelector=".desktop-terminal-panel" />
          {edge && <div className="mv-drop-preview" data-edge={edge} data-allowed={intent!.allowed} />}
        </div>
      </section>
    );
  };

  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- it only watches what happens inside
    <div ref={area} className="desktop-terminal-panel" onFocus={followUser} onPointerDown={followUser}>
      {topology.root ? (
        <SplitLayout
          node={topology.root}
          boundsOf={boundsOf}
          renderLeaf={drawGroup}
          onResizeSplit={(splitId, ratio) => store.dispatch({ type: 'resize-split', splitId, ratio })}
        />
      ) : (
        <WorkbenchLauncher store={store} itemId={null} />
      )}
      {topology.items.map(({ id, kind }) => {
        // An item without a host or a context is left out of this render.
        const host = hosts.get(id);
        const context = store.itemContext(id);
        if (!host || !context) return null;
        const group = groups.find(({ activeItemId }) => activeItemId === id);
        // A tab is visible only as the active one of its group and while the pane is open. Of the
        // visible ones, the one in the active group is focused, so closing the pane also takes the
        // focus flag away.
        const isVisible = isOpen && group !== undefined;
        const isFocused = isVisible && group.id === topology.activeGroupId;
        const presentation = { isVisible, isFocused, focusRequest };
        const view =
          kind === LAUNCHER_KIND ? (
            <WorkbenchLauncher store={store} itemId={id} />
          ) : (
            store.contributionOf(kind)?.renderItem(context, presentation)
          );
        // The portals are siblings keyed by the item's id, whichever group shows the tab. Moving a
        // tab to another group thus changes only the place of its host, and React keeps the state
        // of its content.
        return createPortal(
          <ItemBoundary
            attempt={attempt}
            isVisible={isVisible}
            onFailure={(error) => setUndrawn({ itemId: id, detail: describeError(error) })}
          >
            {view}
          </ItemBoundary>,
          host,
          id,
        );
      })}
      {close.dialog}
      {close.failure ? (
        <WorkbenchFailure
          message={t('terminal.workbench.closeFailed', { title: titleOf(close.failure.itemId) })}
          detail={close.failure.detail}
          onManage={onManage}
          onDismiss={close.dismissFailure}
        />
      ) : (
        undrawn &&
        workbench.items.has(undrawn.itemId) && (
          <WorkbenchFailure
            message={t('terminal.workbench.itemLoadFailed', { item: titleOf(undrawn.itemId) })}
            detail={undrawn.detail}
            onRetry={() => {
              // The message goes first. If drawing fails again, `onFailure` puts it back.
              setUndrawn(null);
              setAttempt(attempt + 1);
            }}
            onDismiss={() => setUndrawn(null)}
          />
        )
      )}
    </div>
  );
}
