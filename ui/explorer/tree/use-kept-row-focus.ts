import { useEffect, useLayoutEffect, type RefObject } from 'react';
import { focusQuietly } from '../../kit/overlays/focus.ts';

/** Keys still reach a row when the focused one is renamed, deleted, scrolled away, or was the one that shows more. */
export function useKeptRowFocus(tree: RefObject<HTMLElement | null>): void {
  const focused = document.activeElement; // this render may be the one that takes it away
  useLayoutEffect(() => {
    const wasRow = focused?.closest('[data-explorer-path], .tree-meta-row') && !focused.isConnected;
    if (wasRow && document.activeElement === document.body && tree.current) focusQuietly(tree.current);
  });

  // The tree itself gets the focus from a dialog that has renamed the row. React tells nothing of that.
  useEffect(() => {
    const element = tree.current!;
    const focusActiveRow = () => {
      const row = element.querySelector<HTMLElement>('[aria-current="true"]');
      if (row) focusQuietly(row);
    };
    element.addEventListener('focus', focusActiveRow);
    return () => element.removeEventListener('focus', focusActiveRow);
  }, [tree]);
}
