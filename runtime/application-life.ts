import { createEventSource, createRefusable, type EventSource } from './event-source.ts';
import type { RuntimeEvents } from './port.ts';

export interface ClosableWindow {
  /** Raises "closing"; false when a listener refused. Otherwise the window begins to close and reports its end with `windowClosed`. */
  close(): boolean;
}

/**
 * The order in which windows close and the application quits, the same for every runtime:
 *
 *     quit-asked ──refused──> running
 *         │
 *     each window, oldest first, is asked ──one refused──> running (the others close)
 *         │
 *     no window left ──> quitting ──> ended ──> the process ends
 */
export interface ApplicationLife {
  readonly events: EventSource<RuntimeEvents>;
  windowOpened(window: ClosableWindow): void;
  windowClosed(window: ClosableWindow): void;
  quit(): void;
}

export function createApplicationLife(endProcess: () => void): ApplicationLife {
  const events = createEventSource<RuntimeEvents>();
  const windows = new Set<ClosableWindow>();
  let state: 'running' | 'asking' | 'closing' | 'ended' = 'running';

  function quit(): void {
    if (state !== 'running') return;
    state = 'asking';
    const asked = createRefusable({});
    events.emit('quit-asked', asked.event);
    const refusals = asked.isRefused() ? 1 : [...windows].filter((window) => !window.close()).length;
    if (state !== 'asking') return; // a listener has opened a window
    state = refusals > 0 ? 'running' : 'closing';
    if (state === 'closing') endWhenEmpty();
  }

  function windowClosed(window: ClosableWindow): void {
    if (!windows.delete(window)) return;
    if (state === 'closing') endWhenEmpty();
    else if (state === 'running' && windows.size === 0) events.emit('last-window-closed', undefined);
  }

  function endWhenEmpty(): void {
    if (windows.size > 0) return;
    state = 'ended';
    events.emit('quitting', undefined);
    events.emit('ended', undefined);
    endProcess();
  }

  function windowOpened(window: ClosableWindow): void {
    windows.add(window);
    if (state !== 'ended') state = 'running'; // somebody still wants to work
  }

  return Object.freeze({ events, windowOpened, windowClosed, quit });
}
