/*
 * Draws a tree of splits by recursion: a leaf goes to `renderLeaf`, a split becomes its first
 * part, a bar and its second part. The ratios stay with the owner; a bar only reports a new one
 * through `onResizeSplit`, whether it comes from a drag, a key or a double click. The second half
 * keeps pane content alive across layout changes. `usePaneHosts` holds one element per pane id,
 * and `PaneSlot` moves such an element into itself while mounted and parks it when it goes.
 */
import {
  useLayoutEffect,
  useRef,
  useState,
  type CSSProperties,
  type KeyboardEvent,
  type ReactNode,
} from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { WorkbenchSplitRatioBounds } from '../../core/split-tree/split-tree-constraints.ts';
import {
  isWorkbenchSplit,
  type WorkbenchSplit,
  type WorkbenchSplitLeaf,
  type WorkbenchSplitNode,
} from '../../core/split-tree/split-tree-model.ts';
import './split-layout.css';
import { useNativeSurfacePaneEdge } from '../overlays/use-native-surfaces.ts';
import { clampRatio, useSplitResize } from './use-split-resize.ts';

/** Which sides of the whole area a leaf reaches. */
export interface SplitLeafPlace {
  readonly touchesBlockEnd: boolean;
  readonly touchesInlineStart: boolean;
}

interface SplitLayoutProps<Leaf extends WorkbenchSplitLeaf> {
  readonly node: WorkbenchSplitNode<Leaf>;
  readonly renderLeaf: (leaf: Leaf, place: SplitLeafPlace) => ReactNode;
  /**
   * Gets the element of the split itself, so that the limits can depend on its measured size.
   */
  readonly boundsOf: (split: WorkbenchSplit<Leaf>, container: HTMLElement) => WorkbenchSplitRatioBounds;
  readonly onResizeSplit: (splitId: string, ratio: number) => void;
  /** Runs what changes the sizes of the panes. */
  readonly commitLayout?: (container: HTMLElement, change: () => void) => void;
  readonly place?: SplitLeafPlace;
}

/**
 * Share of the whole split that one arrow key moves the bar: from 0.5 to 0.525 or 0.475.
 */
const KEY_STEP = 0.025;
const WHOLE_AREA: SplitLeafPlace = { touchesBlockEnd: true, touchesInlineStart: true };

/** Panes side by side, with bars between them that the user can move. */
export function SplitLayout<Leaf extends WorkbenchSplitLeaf>(props: SplitLayoutProps<Leaf>): ReactNode {
  const { node, renderLeaf, place = WHOLE_AREA } = props;
  // This component calls no hooks, since the same place in the tree may turn from leaf to split.
  // What needs hooks belongs in `Splitter`, behind this return.
  if (!isWorkbenchSplit(node)) return renderLeaf(node, place);
  const { direction, ratio, first, second } = node;
  const isHorizontal = direction === 'horizontal';
  // A part loses the side on which its sibling lies. In a horizontal split whose second part is
  // split vertically, the first leaf touches both sides, the upper right one neither, and the
  // lower right one only the block end.
  const firstPlace = { ...place, touchesBlockEnd: place.touchesBlockEnd && isHorizontal };
  const secondPlace = { ...place, touchesInlineStart: place.touchesInlineStart && !isHorizontal };
  // The two shares add up to 1: a ratio of 0.25 gives 0.25fr and 0.75fr. The key on the bar gives
  // another split in the same place a fresh `Splitter`, so no state passes from one to the other.
  return (
    <div
      className="mv-split"
      data-direction={direction}
      data-touches-inline-start={place.touchesInlineStart || undefined}
      style={{ '--mv-split-first': `${ratio}fr`, '--mv-split-second': `${1 - ratio}fr` } as CSSProperties}
    >
      <SplitLayout {...props} node={first} place={firstPlace} />
      <Splitter {...props} key={node.id} node={node} />
      <SplitLayout {...props} node={second} place={secondPlace} />
    </div>
  );
}

function Splitter<Leaf extends WorkbenchSplitLeaf>({
  node,
  boundsOf,
  onResizeSplit,
  commitLayout = (_, change) => change(),
}: Omit<SplitLayoutProps<Leaf>, 'node'> & { readonly node: WorkbenchSplit<Leaf> }): ReactNode {
  const { t, direction: textDirection } = useLocalization();
  const { id, direction, ratio } = node;
  const isHorizontal = direction === 'horizontal';
  const commit = (next: number) => onResizeSplit(id, next);
  const boundsIn = (container: HTMLElement) => boundsOf(node, container);
  const resize = useSplitResize({ direction, ratio, boundsIn, onCommit: commit, commitLayout });
  // For keys and the double click. The bar's parent is the element of the split, which the limits
  // are asked for anew each time.
  const commitWithin = (splitter: HTMLElement, next: number) =>
    commit(clampRatio(next, boundsIn(splitter.parentElement!)));

  // State and not a ref, so that the bar renders again once its element exists and the hook below
  // receives it; on the first render it is null.
  const [handle, setHandle] = useState<HTMLDivElement | null>(null);
  useNativeSurfacePaneEdge(handle);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>): void => {
    // In right-to-left text the first pane lies on the right, so the right arrow makes it smaller.
    // The bar thus moves the way the arrow points. Up and down do not depend on the language.
    const [back, forward] = isHorizontal
      ? textDirection === 'rtl'
        ? ['ArrowRight', 'ArrowLeft']
        : ['ArrowLeft', 'ArrowRight']
      : ['ArrowUp', 'ArrowDown'];
    // These may lie outside the limits: Home and End name the extremes, and `commitWithin` brings
    // them to the nearest allowed ratio.
    const targets = new Map([
      [back, ratio - KEY_STEP],
      [forward, ratio + KEY_STEP],
      ['Home', 0],
      ['End', 1],
    ]);
    const target = targets.get(event.key);
    // Compared with undefined because Home gives 0. Other keys return before `preventDefault` and
    // keep their usual effect.
    if (target === undefined) return;
    event.preventDefault();
    commitWithin(event.currentTarget, target);
  };

  return (
    <div
      ref={setHandle}
      className="mv-splitter"
      data-direction={direction}
      role="separator"
      tabIndex={0}
      aria-label={t('editor.panes.resize')}
      aria-orientation={isHorizontal ? 'vertical' : 'horizontal'}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(ratio * 100)}
      onKeyDown={onKeyDown}
      onDoubleClick={({ currentTarget }) => commitWithin(currentTarget, 0.5)}
      onPointerDown={resize.start}
      onPointerMove={resize.move}
      onPointerUp={resize.end}
      onPointerCancel={resize.cancel}
      onLostPointerCapture={resize.lostCapture}
    />
  );
}

/** One element for each pane, as long as the pane is there. What is drawn into it keeps its state wherever it goes. */
export function usePaneHosts(
  panes: readonly { readonly id: string }[],
  className: string,
): ReadonlyMap<string, HTMLElement> {
  const [hosts, setHosts] = useState<ReadonlyMap<string, HTMLElement>>(new Map());
  // Equal size and every id found mean the same set, so a new order alone changes nothing. The ids
  // must be unique: with a duplicate the map would stay smaller than the list and never count as
  // current.
  const isCurrent = hosts.size === panes.length && panes.every(({ id }) => hosts.has(id));
  if (isCurrent) return hosts;
  // From panes a and b to b and c, b keeps its element, c gets a new one and a is dropped.
  // `className` reaches new elements only.
  const next = new Map(panes.map(({ id }) => [id, hosts.get(id) ?? createHost(id, className)]));
  // Set during render and also returned, so that the caller has an element for each new pane at
  // once. The check above ends the repeated render.
  setHosts(next);
  return next;
}

function createHost(paneId: string, className: string): HTMLElement {
  const host = document.createElement('div');
  host.className = className;
  host.dataset['paneHostId'] = paneId;
  return host;
}

interface PaneSlotProps {
  /** The element that the pane is drawn into. The slot only takes it over. */
  readonly host: HTMLElement | undefined;
  /** Where it waits until another slot takes it. */
  readonly parkingSelector: string;
  readonly className?: string;
  readonly place?: SplitLeafPlace;
}

/** Shows what was drawn elsewhere, so that it keeps running wherever it goes. */
export function PaneSlot({ host, parkingSelector, className = '', place }: PaneSlotProps): ReactNode {
  const slot = useRef<HTMLDivElement>(null);
  // A layout effect, because its cleanup runs while the slot is still in the page. After a plain
  // effect's cleanup the host would already have been removed with the slot, and `closest` could
  // not reach the parking place.
  useLayoutEffect(() => {
    const { current } = slot;
    if (!host || !current) return;
    moveInto(current, host);
    return () => {
      // If another slot has taken the host in the meantime, it must stay there. The parking place
      // has to be an ancestor of the slot; without one the host leaves the page along with the
      // slot.
      const parking = host.parentElement === current ? current.closest(parkingSelector) : null;
      if (parking) moveInto(parking, host);
    };
  }, [host, parkingSelector]);
  return (
    <div
      ref={slot}
      className={`mv-pane-slot ${className}`}
      data-touches-block-end={place?.touchesBlockEnd || undefined}
    />
  );
}

/** `moveBefore` keeps the element in the page, so that frames inside do not reload and the focus stays. */
function moveInto(parent: Element, host: HTMLElement): void {
  // `moveBefore` throws for an element that is not in the page, so a new host is appended the
  // first time.
  if (!host.isConnected) return parent.append(host);
  // The selection object is live and changes with the move, so its ends are copied out beforehand.
  const selection = getSelection()!;
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  parent.moveBefore(host, null);
  for (const player of host.querySelectorAll<HTMLMediaElement>(':is(audio, video)[controls]')) {
    player.controls = false; // the browser would leave out its buttons
    player.controls = true;
  }
  // Restored only if both the focus and the selection's start lie in this host; a selection
  // elsewhere on the page is left alone. Passing anchor and focus separately also keeps the
  // direction of a backward selection.
  const isWriting =
    host.contains(document.activeElement) && host.contains(anchorNode) && anchorNode && focusNode;
  // The caret would go to the beginning of the text.
  if (isWriting) selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
}
