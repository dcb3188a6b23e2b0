/*
 * Draws the tabs of one group, places them by computed offsets and turns pointer and keyboard
 * input into the actions passed in. The order comes from previewTabOrder, so a drag over the strip
 * makes room before anything is dropped. That order and the measured width go through
 * useTabStripLayout, which says which tabs show, how wide they are and which go to the overflow
 * menu. The header and each tab start their drags on the same drag object, which the header feeds
 * with the pointer events that follow.
 */
import { Plus, X } from 'lucide-react';
import {
  useLayoutEffect,
  useRef,
  useState,
  type CSSProperties,
  type KeyboardEvent,
  type ReactNode,
} from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { WorkbenchSplitDropEdge } from '../../core/split-tree/split-drop-geometry.ts';
import { IconButton } from '../../kit/controls/button.tsx';
import type { MoveDrag } from '../../kit/panes/use-move-drag.ts';
import { previewTabOrder, type WorkbenchDragSource, type WorkbenchDropIntent } from '../workbench-drop.ts';
import type { AuxiliaryWorkbenchGroup } from '../workbench-model.ts';
import type { AuxiliaryWorkbenchSnapshot } from '../workbench-store.ts';
import { TabOverflowMenu } from './tab-overflow-menu.tsx';
import { computeTabStripLayout, TAB_STRIP_METRICS, type TabStripLayout } from './tab-strip-layout.ts';
import './tab-strip.css';
import { WorkbenchItemGlyph } from './workbench-item-glyph.tsx';

export interface TabStripActions {
  readonly activate: (itemId: string) => void;
  /** Also gives it the keys. */
  readonly enter: (itemId: string) => void;
  readonly close: (itemId: string) => void;
  readonly create: (groupId: string) => void;
  /** Beside the other tabs of its group, into one of its own. */
  readonly split: (itemId: string, edge: WorkbenchSplitDropEdge) => void;
}

interface TabStripProps {
  readonly group: AuxiliaryWorkbenchGroup;
  readonly workbench: AuxiliaryWorkbenchSnapshot;
  readonly drag: MoveDrag<WorkbenchDragSource, WorkbenchDropIntent>;
  readonly actions: TabStripActions;
}

/**
 * These edges are physical: ArrowLeft splits to the left in right-to-left layouts too, unlike the
 * arrows that move between tabs.
 */
const SPLIT_KEYS = new Map<string, WorkbenchSplitDropEdge>([
  ['ArrowLeft', 'left'],
  ['ArrowRight', 'right'],
  ['ArrowUp', 'top'],
  ['ArrowDown', 'bottom'],
]);
/**
 * Space-separated, as aria-keyshortcuts expects: Alt+Shift+ArrowLeft Alt+Shift+ArrowRight and so
 * on.
 */
const SHORTCUTS = [...SPLIT_KEYS.keys()].map((key) => `Alt+Shift+${key}`).join(' ');

/**
 * The tab list owns its tabs by this id, and handleKey finds the tab to focus by it, so all of
 * them have to build it here.
 */
export const tabElementId = (itemId: string) => `workbench-tab-${itemId}`;
export const panelElementId = (itemId: string) => `workbench-panel-${itemId}`;

/** The tabs of a group. */
export function TabStrip({ group, workbench, drag, actions }: TabStripProps): ReactNode {
  const { t, direction } = useLocalization();
  const { source, intent } = drag;
  // While something is dragged, itemIds may hold tabs that are not in group.itemIds. Drawing and
  // layout use this order; the keyboard uses the group's own.
  const { itemIds, dropped } = previewTabOrder(workbench.topology, group.id, source, intent);
  const isAimedAt = dropped.length > 0;
  const { capacity, layout, isSettled } = useTabStripLayout(itemIds, group.activeItemId);
  const { gap, control } = TAB_STRIP_METRICS;
  const hidden = layout.hiddenIds.flatMap((id) => workbench.items.get(id) ?? []);
  // The controls follow the last tab directly. Two tabs of 144 pixels with a gap of 3 end at 291,
  // so the controls start at 294; without tabs they start at 0.
  const controlsStart = layout.width + (itemIds.length > 0 ? gap : 0);

  function handleKey(event: KeyboardEvent, itemId: string): void {
    const edge = SPLIT_KEYS.get(event.key);
    // Has to come before the movement keys, which ignore anything pressed with Alt. Other handlers
    // further up do not get the event.
    if (event.altKey && event.shiftKey && edge) {
      event.preventDefault();
      event.stopPropagation();
      actions.split(itemId, edge);
      return;
    }
    // The whole group, hidden tabs included, so the arrows also reach those in the overflow menu.
    const tabs = group.itemIds;
    const index = tabs.indexOf(itemId);
    const [back, forward] = direction === 'rtl' ? ['ArrowRight', 'ArrowLeft'] : ['ArrowLeft', 'ArrowRight'];
    // Both directions wrap around. With three tabs, going back from index 0 reads at(-1), the
    // last, and going forward from index 2 reads (2 + 1) % 3 = 0, the first.
    const targets = new Map([
      [back, tabs.at(index - 1)],
      [forward, tabs[(index + 1) % tabs.length]],
      ['Home', tabs[0]],
      ['End', tabs.at(-1)],
    ]);
    const target = targets.get(event.key);
    if (target === undefined || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    actions.activate(target);
    // A target from the overflow menu has no element until it is active and drawn, so the focus
    // waits for the next frame. If there is still no element, nothing is focused.
    requestAnimationFrame(() =>
      document.getElementById(tabElementId(target))?.focus({ preventScroll: true }),
    );
  }

  return (
    <header
      className="desktop-terminal-subheader"
      data-window-no-drag="true"
      onPointerDown={(event) => {
        // Pointer events bubble up from the tabs and controls. Without this check, pressing a tab
        // would start a drag of the whole group on top of its own.
        const isFree = !(event.target as Element).closest('button');
        const title = workbench.items.get(group.activeItemId)?.snapshot.title ?? '';
        if (event.button === 0 && isFree) drag.start(event, { kind: 'group', groupId: group.id, title });
      }}
      onPointerMove={drag.move}
      onPointerUp={drag.end}
      onPointerCancel={drag.cancel}
      onLostPointerCapture={drag.lostCapture}
    >
      <div
        ref={capacity}
        className="desktop-terminal-tab-rail"
        data-layout={layout.mode}
        data-moving={isSettled || undefined}
        data-tab-insertion={isAimedAt || undefined}
        data-terminal-tab-bar-group-id={group.id}
      >
        {/* A list of tabs may hold nothing else, and these have buttons beside them. */}
        <span
          role="tablist"
          aria-label={t('terminal.title')}
          aria-owns={layout.tabs.map(({ itemId }) => tabElementId(itemId)).join(' ')}
        />
        <div className="desktop-terminal-tab-list">
          {layout.tabs.map(({ itemId, start, width }) => {
            const entry = workbench.items.get(itemId);
            const place = { insetInlineStart: start, width } satisfies CSSProperties;
            // A tab previewed here but belonging to another group, or one without an entry, is
            // drawn as an empty slot of the computed size.
            if (!entry || !group.itemIds.includes(itemId)) {
              return <span key={itemId} className="desktop-terminal-tab-drop-slot" style={place} />;
            }
            const { item, snapshot } = entry;
            const isActive = itemId === group.activeItemId;
            return (
              <div
                key={itemId}
                className="desktop-terminal-tab"
                role="presentation"
                style={place}
                data-active={isActive || undefined}
                data-compact={(!isActive && layout.mode !== 'full') || undefined}
                data-dropped={dropped.includes(itemId) || undefined}
                data-item-kind={item.kind}
                data-terminal-tab-session-id={itemId}
              >
                <button
                  type="button"
                  role="tab"
                  id={tabElementId(itemId)}
                  aria-controls={panelElementId(itemId)}
                  aria-selected={isActive}
                  aria-keyshortcuts={SHORTCUTS}
                  aria-label={snapshot.title}
                  title={snapshot.detail ? `${snapshot.title}\n${snapshot.detail}` : snapshot.title}
                  tabIndex={isActive ? 0 : -1}
                  onKeyDown={(event) => handleKey(event, itemId)}
                  onClick={() => actions.enter(itemId)}
                  onPointerDown={(event) => {
                    const dragged = { kind: 'tab', itemId, title: snapshot.title } as const;
                    if (event.button === 0) drag.start(event, dragged);
                  }}
                  onPointerUp={(event) => {
                    // The browser sends a click after the button is released, which would enter
                    // the tab that was only being moved.
                    if (drag.end(event) === 'drag') swallowNextClick(event.currentTarget);
                  }}
                  onAuxClick={(event) => event.button === 1 && actions.close(itemId)}
                >
                  <WorkbenchItemGlyph kind={item.kind} snapshot={snapshot} />
                  <bdi className="desktop-terminal-tab-title">{snapshot.title}</bdi>
                </button>
                <IconButton
                  className="desktop-terminal-tab-close"
                  tabIndex={isActive ? 0 : -1}
                  label={t('terminal.closeSession', { title: snapshot.title })}
                  icon={<X size={12} strokeWidth={1.75} aria-hidden />}
                  onClick={() => actions.close(itemId)}
                />
              </div>
            );
          })}
        </div>
        <div
          className="desktop-terminal-tab-controls"
          style={{ insetInlineStart: controlsStart, height: control }}
        >
          {hidden.length > 0 && (
            <TabOverflowMenu hidden={hidden} onActivate={actions.enter} onClose={actions.close} />
          )}
          <IconButton
            label={t('workspace.workbench.newTab')}
            icon={<Plus size={14} strokeWidth={1.75} aria-hidden />}
            onClick={() => actions.create(group.id)}
          />
        </div>
      </div>
    </header>
  );
}

/** `isSettled` is false while the strip itself changes its width: its tabs do not slide then. */
function useTabStripLayout(itemIds: readonly string[], activeItemId: string) {
  const capacity = useRef<HTMLDivElement>(null);
  // 0 until measured, for which the layout draws all tabs in full.
  const [width, setWidth] = useState(0);
  const [isSettled, setSettled] = useState(false);
  const [shownBefore, setShownBefore] = useState<readonly string[]>([]);
  const { gap, control } = TAB_STRIP_METRICS;
  // Room for the new-tab button is taken off here; the layout itself reserves that of the overflow
  // button. A strip of 400 pixels leaves 369: three tabs get floor((369 - 6) / 3) = 121 each,
  // while seven would get 50, below the minimum of 88, so the active one takes 144 and the others
  // 28.
  const layout: TabStripLayout = computeTabStripLayout(
    itemIds,
    activeItemId,
    width - control - gap,
    shownBefore,
  );
  const shown = layout.tabs.map(({ itemId }) => itemId);
  // Setting state while rendering makes React render again at once. The comparison ends this:
  // given the tabs it has just shown, the layout chooses the same ones again.
  if (shown.join() !== shownBefore.join()) setShownBefore(shown);

  // A layout effect measures before the browser paints, so the unmeasured layout is not seen.
  useLayoutEffect(() => {
    const element = capacity.current!;
    let frame = 0;
    const observer = new ResizeObserver(() => {
      setSettled(false);
      setWidth(element.clientWidth);
      // Each further change of size withdraws the frame still waiting, so the strip counts as
      // settled only once a frame has come without another change.
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => setSettled(true));
    });
    setWidth(element.clientWidth);
    observer.observe(element);
    return () => {
      observer.disconnect();
      cancelAnimationFrame(frame);
    };
  }, []);
  return { capacity, layout, isSettled };
}

/** The click that follows the end of a drag is none. */
function swallowNextClick(target: HTMLElement): void {
  // Capturing on the document stops the click before it gets down to React's handlers.
  const listening = new AbortController();
  const swallow = (event: Event) => event.stopPropagation();
  target.ownerDocument.addEventListener('click', swallow, { capture: true, signal: listening.signal });
  // The click of this release comes before the timer. If there is none, the listener is gone all
  // the same and cannot swallow a later, real click.
  setTimeout(() => listening.abort());
}
