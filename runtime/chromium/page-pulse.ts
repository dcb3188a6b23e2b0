import type { DevToolsSession } from './devtools-connection.ts';
import { INPUT_BINDING } from './page-scripts.ts';

const BEAT_MS = 5_000;
// How many beats a page may miss. They are counted, not timed: nobody answers while the machine sleeps.
/** Its user gets no answer either. */
const HANGS = 2;
/** Its script will not end by itself, and the window could not even be closed. */
const ENDLESS = 4;
const LOST = 6;

interface PulseEvents {
  /** The page's scripts have stopped to take turns. */
  onHang(): void;
  /** One that did not end was stopped, wherever it was. */
  onStop(): void;
}

/**
 * Asks the page for a sign of life as long as the session lives. The browser lets input go first, so the question may
 * wait for as long as somebody types: whoever handles input is alive too. One that still gives no sign after its script
 * was stopped crashes.
 */
export function watchPulse(session: DevToolsSession, { onHang, onStop }: PulseEvents): void {
  let missed: number | null = null; // null: the last question was answered
  let canAnswer = true;
  let asksBrowser = false;

  function beat(): void {
    if (!canAnswer) return;
    if (missed === null) {
      missed = 0;
      const answered = () => void (missed = null);
      session.send('Runtime.evaluate', { expression: '0' }).then(answered, answered);
      return;
    }
    if (missed < HANGS) {
      missed += 1;
      if (missed === HANGS) onHang();
      return;
    }
    // While the browser itself has too much to do, no page can answer, and none may be ended for it.
    if (asksBrowser) return;
    asksBrowser = true;
    const browserAnswered = () => {
      asksBrowser = false;
      missBeat();
    };
    session.connection.browser.send('Browser.getVersion').then(browserAnswered, () => {});
  }

  function missBeat(): void {
    if (missed === null || !canAnswer) return;
    missed += 1;
    // Neither is answered by a page that is gone.
    if (missed === ENDLESS) session.send('Runtime.terminateExecution').then(onStop, () => {});
    if (missed === LOST) session.send('Page.crash').catch(() => {});
  }
  const timer = setInterval(beat, BEAT_MS).unref();

  session.on('Runtime.bindingCalled', ({ name }) => {
    if (name === INPUT_BINDING && missed !== null) missed = 0;
  });
  session.on('Inspector.targetCrashed', () => void (canAnswer = false));
  session.on('Page.javascriptDialogOpening', () => void (canAnswer = false));
  session.on('Page.javascriptDialogClosed', () => void (canAnswer = true));
  session.on('Page.frameNavigated', () => {
    canAnswer = true;
    missed = null;
  });
  session.on('closed', () => clearInterval(timer));
}
