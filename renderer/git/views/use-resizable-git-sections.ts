import { useRef, useState, type CSSProperties, type PointerEvent } from 'react';
import { useScrollableDescendantClasses } from '#ui/kit/scrolling/use-scrollable-descendant-classes.ts';
import type { SidebarResizeIntent } from '#ui/kit/panes/sidebar-resize-handle.tsx';
import { usePaneResizeDrag } from '#ui/kit/panes/use-pane-resize-drag.ts';

/** One of the lists that stand above each other. */
export interface GitSectionSize {
  readonly id: string;
  readonly rows: number;
}

/** Two rows. */
const MIN_HEIGHT = 68;
const KEY_STEP = 8;
/** Far more than any window shows. */
const MAX_BODY_ROWS = 1000;

/**
 * Lists that share the height of their pane. Each is as high as its rows at most, so that short ones leave their place to
 * others, and the user can move the line between two of them.
 */
export function useResizableGitSections(revision: unknown) {
  /** In pixels, of the sections that the user has resized. */
  const [panelHeights, setPanelHeights] = useState<Readonly<Record<string, number>>>({});
  const [activeResizeSplit, setActiveResizeSplit] = useState<string | null>(null);
  const sidebarListRef = useRef<HTMLDivElement>(null);
  const panels = useRef(new Map<string, HTMLElement>());
  useScrollableDescendantClasses(sidebarListRef, {
    selector: '.mv-sidebar-scroll-area, .mv-sidebar-virtual-scroll',
    revision,
  });

  /** Null when a section is missing, or both together are too low to share anything. */
  function measure(previous: string, next: string) {
    const upper = panels.current.get(previous);
    const lower = panels.current.get(next);
    if (!upper || !lower) return null;
    const start = upper.offsetHeight;
    const total = start + lower.offsetHeight;
    const smallest = (panel: HTMLElement): number => Math.min(MIN_HEIGHT, largest(panel));
    const from = Math.max(smallest(upper), total - largest(lower));
    const to = Math.min(largest(upper), total - smallest(lower));
    return from > to ? null : { start, total, from, to };
  }

  function share(previous: string, next: string, total: number, upperHeight: number): void {
    const upper = Math.round(upperHeight);
    setPanelHeights((known) => ({ ...known, [previous]: upper, [next]: Math.round(total) - upper }));
  }

  const beginPanelResize = usePaneResizeDrag({
    bodyClassName: 'desktop-git-sidebar-resizing',
    onDragStart({ currentTarget, clientY: startY }: PointerEvent<HTMLElement>) {
      const { previousPanel: previous = '', nextPanel: next = '' } = currentTarget.dataset;
      const room = measure(previous, next);
      if (!room) return null;
      const { start, total, from, to } = room;
      setActiveResizeSplit(`${previous}:${next}`);
      const before = panelHeights;
      const end = (): void => setActiveResizeSplit(null);
      return {
        onMove: ({ clientY }) =>
          share(previous, next, total, Math.min(to, Math.max(from, start + clientY - startY))),
        onEnd: end,
        onCancel() {
          setPanelHeights(before);
          end();
        },
      };
    },
  });

  function resizePanelsByKeyboard(
    previous: string,
    next: string,
    intent: SidebarResizeIntent,
    accelerated: boolean,
  ): void {
    const room = measure(previous, next);
    if (!room) return;
    const { start, total, from, to } = room;
    const step = accelerated ? 4 * KEY_STEP : KEY_STEP;
    const wished = { increase: start + step, decrease: start - step, minimum: from, maximum: to }[intent];
    share(previous, next, total, Math.min(to, Math.max(from, wished)));
  }

  /** How much of the height of both the upper section has, in percent. They begin alike. */
  function getSplit(previous: string, next: string): number {
    const { [previous]: upper, [next]: lower } = panelHeights;
    return upper === undefined || lower === undefined ? 50 : Math.round((100 * upper) / (upper + lower));
  }

  function getPanelStyle({ id, rows }: GitSectionSize): CSSProperties {
    const bodyRows = Math.min(rows, MAX_BODY_ROWS);
    const maxHeight = `calc(${bodyRows} * var(--desktop-sidebar-virtual-row-size) + var(--git-section-body-top-gap))`;
    const height = panelHeights[id];
    return {
      maxHeight,
      minHeight: `min(${MIN_HEIGHT}px, ${maxHeight})`,
      flex: height === undefined ? '1 1 0' : `0 1 ${height}px`,
    };
  }

  return {
    activeResizeSplit,
    beginPanelResize,
    getPanelStyle,
    getSplit,
    resizePanelsByKeyboard,
    setPanelRef: (id: string) => (element: HTMLElement | null) => {
      if (element) panels.current.set(id, element);
      else panels.current.delete(id);
    },
    sidebarListRef,
  };
}

function largest(panel: HTMLElement): number {
  return Number.parseFloat(getComputedStyle(panel).maxHeight) || panel.offsetHeight;
}
