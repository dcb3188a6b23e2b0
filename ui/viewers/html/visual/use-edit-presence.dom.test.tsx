/*
 * Checks with fake timers that leaving is put off while the user is typing and happens once when
 * that ends.
 */
import { useRef, type ReactNode } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { render } from '../../../fixtures/render.tsx';
import { useHtmlEditPresence } from './use-edit-presence.ts';

const leave = vi.fn<() => void>();

function Tools({ isTyping }: { readonly isTyping: boolean }): ReactNode {
  const { away } = useHtmlEditPresence(useRef(null), null, useRef(null), () => isTyping, leave);
  return <button onClick={away}>Leave</button>;
}

test('who begins to type while the pointer is leaving goes on typing', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const draw = render(<Tools isTyping={false} />);
  document.querySelector('button')!.click();
  draw(<Tools isTyping />);
  // The first check comes at 350 ms and finds typing, so it repeats every 250 ms, last at 1850.
  vi.advanceTimersByTime(2_000);
  expect(leave).not.toHaveBeenCalled();
  draw(<Tools isTyping={false} />);
  // The check at 2100 ms finds nobody typing and leaves, and starts no further timer.
  vi.advanceTimersByTime(2_000);
  expect(leave).toHaveBeenCalledOnce();
});
