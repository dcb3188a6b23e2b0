/*
 * Draws the layout tree by recursion: a split becomes a box with its first child, a separator and
 * its second child, and a leaf becomes an empty slot. The slot takes in a host element that exists
 * already, so changing the layout moves content instead of drawing it again. Ratios are not kept
 * here: keys, double click and the pointer hook hand a new one to `onResizeSplit`, and it comes
 * back in the next `node`.
 */
import { useLayoutEffect, useRef, type CSSProperties, type KeyboardEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { isWorkbenchSplit } from '../../core/split-tree/split-tree-model.ts';
import {
  clampEditorSplitRatio,
  EDITOR_SPLIT_RATIO_MAX,
  EDITOR_SPLIT_RATIO_MIN,
  type EditorPaneLayoutNode,
  type EditorPaneLayoutSplit,
} from './editor-pane-layout.ts';
import { useEditorSplitResize } from './use-editor-split-resize.ts';

interface SplitTreeProps {
  readonly node: EditorPaneLayoutNode;
  /** The elements that the panes are drawn into, by pane. The tree only moves them into its slots. */
  readonly hosts: ReadonlyMap<string, HTMLElement>;
  /**
   * Both flags start as true at the root and narrow on the way down. In a vertical split the first
   * child loses `touchesBlockEnd`, because the second lies below it; in a horizontal one the
   * second child loses `touchesInlineStart`.
   */
  readonly touchesBlockEnd?: boolean;
  readonly touchesInlineStart?: boolean;
  readonly onResizeSplit: (splitId: string, ratio: number) => void;
}

const KEY_STEP = 0.025;

export function EditorSplitNode(props: SplitTreeProps): ReactNode {
  const { node, hosts, touchesBlockEnd = true, touchesInlineStart = true } = props;
  if (!isWorkbenchSplit(node)) {
    return <EditorPaneSlot paneId={node.id} host={hosts.get(node.id)} touchesBlockEnd={touchesBlockEnd} />;
  }
  const { direction, ratio, first, second } = node;
  const isHorizontal = direction === 'horizontal';
  // The two tracks share one unit: a ratio of 0.3 gives 0.3fr and 0.7fr.
  return (
    <div
      className="desktop-editor-split"
      data-direction={direction}
      data-touches-inline-start={touchesInlineStart || undefined}
      style={
        {
          '--desktop-editor-first-track': `${ratio}fr`,
          '--desktop-editor-second-track': `${1 - ratio}fr`,
        } as CSSProperties
      }
    >
      <EditorSplitNode
        {...props}
        node={first}
        touchesBlockEnd={touchesBlockEnd && isHorizontal}
        touchesInlineStart={touchesInlineStart}
      />
      <EditorSplitter key={node.id} split={node} onResizeSplit={props.onResizeSplit} />
      <EditorSplitNode
        {...props}
        node={second}
        touchesBlockEnd={touchesBlockEnd}
        touchesInlineStart={touchesInlineStart && !isHorizontal}
      />
    </div>
  );
}

function EditorPaneSlot({
  paneId,
  host,
  touchesBlockEnd,
}: {
  readonly paneId: string;
  readonly host: HTMLElement | undefined;
  readonly touchesBlockEnd: boolean;
}): ReactNode {
  const slot = useRef<HTMLDivElement>(null);
  // A layout effect puts the host in place before the browser paints. Its cleanup parks the host
  // in the surrounding split view, since it would otherwise leave the page together with the slot;
  // the tree must therefore be drawn inside such an element.
  useLayoutEffect(() => {
    const { current } = slot;
    if (!host || !current) return;
    moveInto(current, host);
    return () => moveInto(current.closest('.desktop-editor-split-view')!, host); // until the next slot takes it
  }, [host]);
  return (
    <div
      ref={slot}
      className="desktop-editor-pane-slot"
      data-editor-pane-slot-id={paneId}
      data-touches-block-end={touchesBlockEnd || undefined}
    />
  );
}

/** `moveBefore` keeps the element in the page, so that frames inside do not reload and the focus stays. */
function moveInto(parent: Element, host: HTMLElement): void {
  // `moveBefore` throws for an element that is not in the document yet, so a new host is appended
  // first. The null places it last.
  if (host.isConnected) parent.moveBefore(host, null);
  else parent.append(host);
}

function EditorSplitter({
  split: { id, direction, ratio },
  onResizeSplit,
}: {
  readonly split: EditorPaneLayoutSplit;
  readonly onResizeSplit: (splitId: string, ratio: number) => void;
}): ReactNode {
  const { t, direction: textDirection } = useLocalization();
  const resize = useEditorSplitResize({ direction, ratio, splitId: id, onCommit: onResizeSplit });
  const isHorizontal = direction === 'horizontal';

  const onKeyDown = (event: KeyboardEvent): void => {
    // In right-to-left text the first pane is on the right, so ArrowLeft enlarges it: 0.5 becomes
    // 0.525.
    const [back, forward] = isHorizontal
      ? textDirection === 'rtl'
        ? ['ArrowRight', 'ArrowLeft']
        : ['ArrowLeft', 'ArrowRight']
      : ['ArrowUp', 'ArrowDown'];
    if (event.key !== back && event.key !== forward) return;
    event.preventDefault();
    onResizeSplit(id, clampEditorSplitRatio(ratio + (event.key === forward ? KEY_STEP : -KEY_STEP)));
  };

  // The orientation is that of the bar itself: panes side by side have a vertical one between
  // them.
  return (
    <div
      className="desktop-editor-splitter"
      data-direction={direction}
      role="separator"
      tabIndex={0}
      aria-label={t('editor.panes.resize')}
      aria-orientation={isHorizontal ? 'vertical' : 'horizontal'}
      aria-valuemin={EDITOR_SPLIT_RATIO_MIN * 100}
      aria-valuemax={EDITOR_SPLIT_RATIO_MAX * 100}
      aria-valuenow={Math.round(ratio * 100)}
      onKeyDown={onKeyDown}
      onDoubleClick={() => onResizeSplit(id, 0.5)}
      onPointerDown={resize.start}
      onPointerMove={resize.move}
      onPointerUp={resize.end}
      onPointerCancel={resize.cancel}
      onLostPointerCapture={resize.lostCapture}
    />
  );
}
