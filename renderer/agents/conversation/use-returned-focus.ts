import { useEffect, useRef, type FocusEvent, type RefObject } from 'react';

interface ReturnedFocus {
  readonly ref: RefObject<HTMLDivElement | null>;
  readonly onFocus: (event: FocusEvent) => void;
  readonly onBlur: (event: FocusEvent) => void;
}

/**
 * Whoever has pressed a button that goes away or rests after that, such as an answer to a request, goes on writing. The
 * next request may take the keys for itself.
 */
export function useReturnedFocus(): ReturnedFocus {
  const ref = useRef<HTMLDivElement>(null);
  const holder = useRef<Element | null>(null);
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- with each drawing something may have gone
  useEffect(() => {
    const { current } = holder;
    if (!current || (current.isConnected && !current.matches(':disabled'))) return;
    if (document.activeElement !== document.body) return;
    if (ref.current?.querySelector('.agent-request-card')) return;
    holder.current = null;
    ref.current?.querySelector<HTMLElement>('.agent-composer [role=textbox]')?.focus();
  });
  return {
    ref,
    onFocus: ({ target }) => void (holder.current = target),
    onBlur({ target }) {
      if (!target.matches(':disabled')) holder.current = null;
    },
  };
}
