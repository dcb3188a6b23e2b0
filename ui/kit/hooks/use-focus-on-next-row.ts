import { useLayoutEffect, useRef, type FocusEvent, type RefObject } from 'react';
import { focusQuietly } from '../overlays/focus.ts';

/**
 * Whoever has taken a row out of a list goes on with the one that takes its place, at the button with the same
 * `data-row-action`. Returns what the list needs for that.
 */
export function useFocusOnNextRow(list: RefObject<HTMLElement | null>, rowSelector: string) {
  const last = useRef<{ readonly index: number; readonly action: string | undefined } | null>(null);
  const findRows = () => [...(list.current?.querySelectorAll<HTMLElement>(rowSelector) ?? [])];
  useLayoutEffect(() => {
    const focused = document.activeElement;
    const isLost = focused === document.body || focused?.matches('.mv-sidebar-virtual-scroll');
    if (!last.current || !isLost) return;
    const { index, action } = last.current;
    const rows = findRows();
    const row = rows.at(index) ?? rows.at(-1);
    const button = action && row?.querySelector<HTMLElement>(`[data-row-action="${action}"]`);
    const next = button || row?.querySelector('button');
    if (next) focusQuietly(next);
  });
  return {
    onFocus({ target }: FocusEvent<HTMLElement>): void {
      const row = target.closest<HTMLElement>(rowSelector);
      last.current = row && { index: findRows().indexOf(row), action: target.dataset['rowAction'] };
    },
    onBlur({ target, relatedTarget }: FocusEvent<HTMLElement>): void {
      // A question about the row gives the focus back, and a button that rests meanwhile loses it.
      const isAsked = relatedTarget?.closest('[data-desktop-dialog-root]');
      if (!isAsked && !target.matches(':disabled')) last.current = null;
    },
  };
}
