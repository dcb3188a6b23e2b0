import { createEditorPaneLayout, getEditorPanes } from './editor-pane-layout.ts';
import type { EditorWorkbenchState } from './editor-workbench-state.ts';

const KEY_PREFIX = 'marrovek.reopened-editors:';
const PULSE_MS = 1000;
/** By then the pictures of a document are drawn, too, also on a very busy computer. */
const PULSES = 60;
/** A page that stands still is given up after half a minute; one that crashes is loaded anew at once. */
const STANDSTILL_MS = 20_000;
/** A single crash may have other reasons than what is shown. */
const MOST_CRASHES = 1;

/**
 * A document can stop the window, which is then loaded anew and would show the same again, without an end. So what an
 * earlier page did not get over stays open, but out of sight. `storageKey` is that of the state.
 */
export function hideWhatStopsWindow(stored: EditorWorkbenchState, storageKey: string): EditorWorkbenchState {
  if (getEditorPanes(stored.layout).every(({ editorId }) => editorId === null)) return stored;
  const key = KEY_PREFIX + storageKey;
  const [lastPulse = Infinity, ...pages] = sessionStorage.getItem(key)?.split(' ').map(Number) ?? [];
  const page = performance.timeOrigin;
  const crashed = pages.filter((earlier) => earlier !== page);
  const isStopped = page - lastPulse > STANDSTILL_MS || crashed.length > MOST_CRASHES;

  let pulses = 0;
  const timer = setInterval(pulse, PULSE_MS);
  function pulse(): void {
    pulses += 1;
    if (pulses > PULSES) return forget();
    try {
      if (!isStopped) sessionStorage.setItem(key, [Date.now(), ...crashed, page].join(' '));
    } catch {
      // Texts that can't be saved have taken all the room.
    }
  }
  function forget(): void {
    clearInterval(timer);
    removeEventListener('pagehide', forget);
    sessionStorage.removeItem(key);
  }
  pulse();
  addEventListener('pagehide', forget, { once: true }); // its user loads it anew
  return isStopped ? { ...stored, layout: createEditorPaneLayout() } : stored;
}
