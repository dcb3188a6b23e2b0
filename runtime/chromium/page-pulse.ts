import type { DevToolsSession } from './devtools-connection.ts';

const BEAT_MS = 5_000;
// How many beats a page may miss. They are counted, not timed: nobody answers while the machine sleeps.
/** Its user gets no answer either. */
const HANGS = 2;
/** Its script will not end by itself, and the window could not even be closed. */
const ENDLESS = 4;
const LOST = 6;

/**
 * Calls `onHang` once each time the page's scripts stop to take turns, as long as the session lives. A script that
 * does not end is stopped, and the page goes on with what it holds; one that still does not answer crashes.
 */
export function watchPulse(session: DevToolsSession, onHang: () => void): void {
  let missed: number | null = null; // null: the last question was answered
  let canAnswer = true;

  function beat(): void {
    if (!canAnswer) return;
    if (missed === null) {
      missed = 0;
      const answered = () => void (missed = null);
      session.send('Runtime.evaluate', { expression: '0' }).then(answered, answered);
      return;
    }
    missed += 1;
    if (missed === HANGS) onHang();
    // Neither is answered by a page that is gone.
    if (missed === ENDLESS) session.send('Runtime.terminateExecution').catch(() => {});
    if (missed === LOST) session.send('Page.crash').catch(() => {});
  }
  const timer = setInterval(beat, BEAT_MS).unref();

  session.on('Inspector.targetCrashed', () => void (canAnswer = false));
  session.on('Page.javascriptDialogOpening', () => void (canAnswer = false));
  session.on('Page.javascriptDialogClosed', () => void (canAnswer = true));
  session.on('Page.frameNavigated', () => {
    canAnswer = true;
    missed = null;
  });
  session.on('closed', () => clearInterval(timer));
}
