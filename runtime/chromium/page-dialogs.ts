import type { DevToolsSession } from './devtools-connection.ts';

interface DialogAnswers {
  /** The user wants to close the window. It stays open: whoever allows it closes it. */
  close(): void;
  /** The runtime itself is loading something into the page. */
  isLoading(): boolean;
  showsDialogs: boolean;
}

/** A navigation that a page asks for begins at once, or not at all. */
const REQUESTED_MS = 500;

/**
 * Answers the browser's questions about a page before its user sees them. The one for leaving comes before each
 * close, and before each navigation too; a navigation has announced itself by then:
 *
 *     page requests a navigation ──> question: leave
 *     browser starts one unasked ──> question: stay; the user has pressed a key that loads the page again
 *     nothing ─────────────────────> question: stay, and the window is asked to close
 */
export function answerDialogs(session: DevToolsSession, mainFrame: string, answers: DialogAnswers): void {
  let requestedAt = -Infinity;
  let started = false;

  session.on('Page.frameRequestedNavigation', ({ frameId, disposition }) => {
    if (frameId === mainFrame && disposition === 'currentTab') requestedAt = performance.now();
  });
  session.on('Page.frameStartedNavigating', ({ frameId }) => {
    if (frameId === mainFrame) started = true;
  });
  session.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId === mainFrame) started = false;
  });

  session.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type !== 'beforeunload') {
      if (!answers.showsDialogs) answer(false);
      return;
    }
    const requested = performance.now() - requestedAt < REQUESTED_MS || answers.isLoading();
    answer(requested);
    if (!requested && !started) answers.close();
  });

  function answer(accept: boolean): void {
    session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {}); // it has closed with its page
  }
}
