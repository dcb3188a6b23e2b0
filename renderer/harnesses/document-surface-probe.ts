/* Waits until something can be seen on a test screen. */

const COMMIT_TIMEOUT_MS = 15_000;

export async function waitForAnimationFrames(count: number): Promise<void> {
  for (let frame = 0; frame < count; frame += 1) await new Promise(requestAnimationFrame);
}

/** Fails when there is no such element after that many frames, or as soon as nobody waits for it any more. */
export async function waitForSelector(
  selector: string,
  frames = 1_200,
  isCancelled: () => boolean = () => false,
): Promise<HTMLElement> {
  for (let frame = 0; frame < frames; frame += 1) {
    if (isCancelled()) throw new Error(`Cancelled while waiting for ${selector}.`);
    const element = document.querySelector<HTMLElement>(selector);
    if (element) return element;
    await waitForAnimationFrames(1);
  }
  throw new Error(`Timed out waiting for ${selector}.`);
}

/** The place in which the document with this path is shown, or prepared out of sight. */
function findDocumentSurfaceSlot(path: string): HTMLElement | null {
  return document.querySelector(`.document-surface-slot[data-surface-key="${CSS.escape(path)}"]`);
}

function isDocumentSurfaceCommitted(slot: HTMLElement | null): slot is HTMLElement {
  const { surfaceState, surfaceReady } = slot?.dataset ?? {};
  return slot?.isConnected === true && surfaceState === 'committed' && surfaceReady === 'true';
}

/** The first such element in the document that the user sees; one that is still being prepared does not count. */
export function waitForCommittedDocumentElement(
  path: string,
  selector: string,
  timeoutMs = COMMIT_TIMEOUT_MS,
): Promise<HTMLElement> {
  const find = (): HTMLElement | null => {
    const slot = findDocumentSurfaceSlot(path);
    return isDocumentSurfaceCommitted(slot) ? slot.querySelector<HTMLElement>(selector) : null;
  };
  return new Promise((resolve, reject) => {
    const observer = new MutationObserver(look);
    const timer = setTimeout(() => {
      observer.disconnect();
      reject(new Error(`Timed out waiting for committed document ${path}: ${selector}.`));
    }, timeoutMs);
    observer.observe(document.documentElement, { subtree: true, childList: true, attributes: true });
    look();

    function look(): void {
      const element = find();
      if (!element) return;
      clearTimeout(timer);
      observer.disconnect();
      resolve(element);
    }
  });
}
