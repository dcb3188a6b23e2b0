import { useLayoutEffect, type RefObject } from 'react';
import { focusQuietly } from '../../kit/overlays/focus.ts';

/** Keys still reach the tree when the focused row is renamed, deleted, scrolled away, or was the one that shows more. */
export function useKeptRowFocus(tree: RefObject<HTMLElement | null>): void {
  const focused = document.activeElement; // this render may be the one that takes it away
  useLayoutEffect(() => {
    const wasRow = focused?.closest('[data-explorer-path], .tree-meta-row') && !focused.isConnected;
    if (!wasRow || document.activeElement !== document.body) return;
    const next = tree.current?.querySelector<HTMLElement>('[aria-current="true"]') ?? tree.current;
    if (next) focusQuietly(next);
  });
}
