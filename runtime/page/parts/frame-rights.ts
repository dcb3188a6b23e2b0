/** The page's own scripts never see this message. */
const HANDOVER = 'marrovek-handover';
/** For this long a busy frame may not have heard that its right has ended. */
const UNHEARD_MS = 500;
const MOST_ATTEMPTS = 10;

/**
 * For some seconds after a press or a key in a frame, the browser lets that frame take the keyboard whenever it wants.
 * Here it may until the keyboard is back in the window's own page: what is typed from then on is for that page alone.
 *
 * @param report Called when the page has lost what the same press allows it, such as to open a file dialog.
 */
export function endRightsOfFrames(report: () => void): void {
  let isInFrame = false;
  let returned = -Infinity;
  let attempts = 0;
  /** What had the keyboard within the page until just now. */
  let left: HTMLElement | null = null;
  /** Where the keyboard belongs while a view tries to take it. */
  let home: HTMLElement | null = null;

  function endRights(): void {
    if (spendPress() && !isInFrame) report();
  }

  function comeBack(): void {
    if (!isInFrame) return;
    isInFrame = false;
    returned = performance.now();
    endRights();
  }

  function goToFrame(): void {
    isInFrame = document.hasFocus(); // otherwise it is in another window
    const view = document.activeElement as HTMLElement;
    // The page itself may send the keyboard to a frame within it, but not to the views, which lie beside its body.
    if (!isInFrame || view === document.body || view.parentElement !== document.documentElement) return;
    if (performance.now() - returned > UNHEARD_MS) {
      attempts = 0;
      return;
    }
    attempts += 1;
    home = attempts === 1 ? left : (left ?? home);
    setTimeout(() => {
      if (attempts > MOST_ATTEMPTS) view.remove(); // the main process sees it
      else view.blur();
      focus();
      home?.focus({ preventScroll: true });
    });
  }

  addEventListener('focus', ({ target }) => target === window && comeBack(), true);
  addEventListener(
    'blur',
    (event) => {
      if (event.target === window) return goToFrame();
      left = event.composedPath()[0] as HTMLElement;
      setTimeout(() => void (left = null));
    },
    true,
  );
  // Before the press that brings the keyboard back, so that the frame has heard by then.
  addEventListener('pointermove', () => isInFrame && endRights(), true);
}

/** To be called before any script of the page runs. */
export function hideHandovers(): void {
  addEventListener(
    'message',
    // What others send can be large, and takes its time only when it is read.
    (event) => event.source === window && event.data === HANDOVER && event.stopImmediatePropagation(),
    true,
  );
}

/** Whether its user has just pressed something, which allows one thing. */
export function spendPress(): boolean {
  if (!navigator.userActivation.isActive) return false;
  // Who hands a right over pays for it with the last press or key, and all frames of the window pay with him.
  const options = { targetOrigin: '/', delegate: 'fullscreen' };
  postMessage(HANDOVER, options);
  return true;
}

/** A frame that is pressed has the keyboard, whatever its page does with the press. So it also loses it again. */
export function takeKeyboardWhenPressed(): void {
  addEventListener('mousedown', ({ isTrusted }) => isTrusted && !document.hasFocus() && focus(), true);
}
