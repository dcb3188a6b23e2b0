import type { DevToolsSession } from './devtools-connection.ts';

interface DialogAnswers {
  /** The user wants to close the window. It stays open: whoever allows it closes it. */
  close(): void;
  /** The runtime itself closes the window, or loads something into the page. */
  mayLeave(): boolean;
  showsDialogs: boolean;
}

/**
 * Answers the browser's questions about a page before its user sees them. The one for leaving comes before each
 * close, and before each navigation too; a navigation has announced itself by then:
 *
 *     page requests a navigation ──> question: leave
 *     browser starts one unasked ──> question: stay; the user has pressed a key that loads the page again
 *     nothing ─────────────────────> question: stay, and the window is asked to close
 */
export function answerDialogs(session: DevToolsSession, mainFrame: string, answers: DialogAnswers): void {
  let requested = false;
  let started = false;

  session.on('Page.frameRequestedNavigation', ({ frameId, disposition }) => {
    if (frameId !== mainFrame || disposition !== 'currentTab') return;
    requested = true;
    // The question belongs to the same step of the page, which answers nothing else before that has ended.
    const stepEnded = () => void (requested = false);
    session.send('Runtime.evaluate', { expression: '0' }).then(stepEnded, stepEnded);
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
    const leaves = requested || answers.mayLeave();
    answer(leaves);
    if (!leaves && !started) answers.close();
  });

  function answer(accept: boolean): void {
    session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {}); // it has closed with its page
  }
}
