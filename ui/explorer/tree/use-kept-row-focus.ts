import { useEffect, useLayoutEffect, type RefObject } from 'react';
import { focusQuietly } from '../../kit/overlays/focus.ts';

/**
 * Keys still reach a row when the focused one is renamed, deleted, scrolled away, or was the one that shows more.
 * `activePath` is that of the active row, while it is drawn.
 */
export function useKeptRowFocus(tree: RefObject<HTMLElement | null>, activePath: string | null): void {
  const focused = document.activeElement; // this render may be the one that takes it away
  useLayoutEffect(() => {
    const wasRow = focused?.closest('[data-explorer-path], .tree-meta-row') && !focused.isConnected;
    if (wasRow && document.activeElement === document.body && tree.current) focusQuietly(tree.current);
  });

  // The tree itself gets the focus from a dialog that has renamed the row. React tells nothing of that.
  useEffect(() => {
    const element = tree.current!;
    const onFocus = () => focusActiveRow(element);
    element.addEventListener('focus', onFocus);
    return () => element.removeEventListener('focus', onFocus);
  }, [tree]);

  // Whoever has pasted a copy gives it its name next, not the one that it was made from.
  useEffect(() => {
    const isRowFocused = document.activeElement?.matches('[data-explorer-path]');
    if (activePath !== null && isRowFocused) focusActiveRow(tree.current!);
  }, [tree, activePath]);
}

function focusActiveRow(tree: HTMLElement): void {
  const row = tree.querySelector<HTMLElement>('[aria-current="true"]');
  if (row) focusQuietly(row);
}
