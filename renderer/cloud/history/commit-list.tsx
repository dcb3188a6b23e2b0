/*
 * Draws the commits, the button for more and the heads as one virtual list. `rowSize` gives the
 * heights both to the list and to `useSteadyView`, which corrects the scroll position when newer
 * commits arrive above, so the two have to agree. `useFocusOnNewCommits` remembers how many rows
 * there were when the button was pressed, and moves the focus once there are more. Both work in
 * layout effects, before the browser paints, so the reader sees no jump.
 */
import { ChevronDown, GitCommitHorizontal } from 'lucide-react';
import { useCallback, useLayoutEffect, useMemo, useRef, type ReactNode, type RefObject } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useCssPixelCustomProperty } from '#ui/appearance/css-pixel-custom-property.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { EmptyState } from '#ui/kit/controls/empty-state.tsx';
import { PulseGridLoader } from '#ui/kit/controls/loading-indicator.tsx';
import { focusQuietly } from '#ui/kit/overlays/focus.ts';
import { VirtualSidebarList } from '#ui/kit/sidebar/virtual-sidebar-list.tsx';
import { CommitRow } from './commit-row.tsx';
import { LINE_BELOW_HEIGHT, measureGraph } from './history-graph.tsx';
import type { HistoryLaneRow } from './history-row.ts';
import './commit-list.css';

interface CommitListProps {
  readonly label: string;
  readonly rows: readonly HistoryLaneRow[];
  /** The branches whose commits are further down. */
  readonly heads: readonly HistoryLaneRow[];
  readonly hasMore: boolean;
  readonly isLoadingMore: boolean;
  /**
   * Null marks no commit.
   */
  readonly selectedCommitId?: string | null;
  /** Shows who has made each commit, and when. */
  readonly isWide?: boolean;
  readonly onPress: (commitId: string) => void;
  readonly onLoadMore: () => void;
}

/**
 * The text stands for the button, which is an item of the list like the rows.
 */
type Item = HistoryLaneRow | 'more';

/** The graph of all commits. More of them can be had where they end, before the branches that nobody has met yet. */
export function CommitList({
  label,
  rows,
  heads,
  hasMore,
  isLoadingMore,
  selectedCommitId = null,
  isWide = false,
  onPress,
  onLoadMore,
}: CommitListProps): ReactNode {
  const { t } = useLocalization();
  const list = useRef<HTMLOListElement>(null);
  const frame = useRef<HTMLDivElement>(null);
  const rowHeight = useCssPixelCustomProperty(frame, '--cloud-history-row-height', 32);
  // Measured over all rows together and given to each of them, so that they share the same space
  // for the graph.
  const space = useMemo(() => measureGraph(rows), [rows]);
  const items = useMemo(
    (): readonly Item[] => [...rows, ...(hasMore ? ['more' as const] : []), ...heads],
    [rows, heads, hasMore],
  );
  // A row grows by one `LINE_BELOW_HEIGHT` for each line below it: two lines add twice that to
  // `rowHeight`. The button has no graph and keeps the plain height. Memoized, since
  // `useSteadyView` runs its effect again whenever this function changes.
  const rowSize = useCallback(
    (item: Item): number =>
      rowHeight + (item === 'more' ? 0 : (item.graph.below?.length ?? 0)) * LINE_BELOW_HEIGHT,
    [rowHeight],
  );
  useSteadyView(list, rows, rowSize);
  const goOn = useFocusOnNewCommits(list, rows);
  return (
    <div ref={frame} className="cloud-commits" data-wide={isWide || undefined}>
      <VirtualSidebarList
        listRef={list}
        ariaLabel={label}
        items={items}
        rowSize={rowSize}
        getKey={(item) => (item === 'more' ? item : item.id)}
        activeIndex={selectedCommitId === null ? null : rows.findIndex(({ id }) => id === selectedCommitId)}
        renderRow={(item) =>
          item === 'more' ? (
            <Button
              tone="quiet"
              isCompact
              className="cloud-commits-more"
              aria-disabled={isLoadingMore || undefined}
              leadingIcon={
                isLoadingMore ? <PulseGridLoader size="xs" ariaHidden /> : <ChevronDown size={13} />
              }
              onClick={() => {
                // `aria-disabled` only announces the state and leaves the button focusable, so
                // clicks still arrive and are dropped here.
                if (isLoadingMore) return;
                // Goes before the loading, so that the number of rows is noted while the new ones
                // aren't there yet.
                goOn();
                onLoadMore();
              }}
            >
              {t('cloud.common.loadMore')}
            </Button>
          ) : (
            <CommitRow
              row={item}
              space={space}
              rowHeight={rowHeight}
              isSelected={item.id === selectedCommitId}
              isWide={isWide}
              onPress={onPress}
            />
          )
        }
      />
    </div>
  );
}

export function NoCommits(): ReactNode {
  const { t } = useLocalization();
  return (
    <div className="cloud-no-commits">
      <EmptyState
        icon={<GitCommitHorizontal size={22} strokeWidth={1.75} />}
        title={t('cloud.history.noCommits')}
        description={t('cloud.history.noCommitsDetail')}
      />
    </div>
  );
}

/** Commits that somebody has pushed move nothing away from under one's eyes. Whoever is at the top sees them. */
function useSteadyView(
  list: RefObject<HTMLOListElement | null>,
  rows: readonly HistoryLaneRow[],
  sizeOf: (row: HistoryLaneRow) => number,
): void {
  // Follows the scroll events, so the effect below knows where the reader was before the new rows
  // were laid out.
  const top = useRef(0);
  const shown = useRef(rows);
  useLayoutEffect(() => {
    const element = list.current!;
    const follow = (): void => {
      top.current = element.scrollTop;
    };
    element.addEventListener('scroll', follow, { passive: true });
    return () => element.removeEventListener('scroll', follow);
  }, [list]);
  useLayoutEffect(() => {
    const before = shown.current;
    // Stored before any return, so the next run compares with these rows even if nothing is moved
    // now.
    shown.current = rows;
    if (top.current === 0 || rows[0] === before[0]) return; // older commits come below
    let end = 0;
    // Adds up heights until they pass the scroll position, which leaves `end` at the bottom of the
    // first visible row. With rows of 32 and a position of 70, the sums are 32, 64 and 96: the
    // third row.
    const first = before.find((row) => (end += sizeOf(row)) > top.current);
    const index = rows.findIndex(({ id }) => id === first?.id);
    // That row is gone, or the reader is below all commits; the position stays as it is.
    if (index < 0) return;
    // Compares the row's new bottom with its old one. Two new commits above put the third row at
    // index 4, with its bottom at 160 instead of 96, so the view moves by 64, from 70 to 134.
    const moved = rows.slice(0, index + 1).reduce((height, row) => height + sizeOf(row), 0) - end;
    if (moved !== 0) list.current!.scrollTo({ top: top.current + moved });
  }, [list, rows, sizeOf]);
}

/** The button that loads more has moved on; the keys continue with the first commit that has come. */
function useFocusOnNewCommits(
  list: RefObject<HTMLOListElement | null>,
  rows: readonly HistoryLaneRow[],
): () => void {
  // The index of the first row still to come, or null while nobody has asked for more.
  const wanted = useRef<number | null>(null);
  useLayoutEffect(() => {
    const row = wanted.current === null ? undefined : rows[wanted.current];
    // With 100 rows the index is 100, which finds nothing until a further row arrives. Until then
    // the wish is kept.
    if (!row) return;
    wanted.current = null;
    const button = list.current!.querySelector<HTMLElement>(`[data-commit-id="${CSS.escape(row.id)}"]`);
    // Whoever has moved the focus out of the list meanwhile isn't pulled back. There may also be
    // no button, as a virtual list doesn't have to render each row.
    if (button && list.current!.contains(document.activeElement)) focusQuietly(button);
  }, [list, rows]);
  return () => {
    wanted.current = rows.length;
  };
}
