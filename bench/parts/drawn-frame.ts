import type { Page } from 'playwright';

declare global {
  var waitUntilDrawn: (isShown: () => boolean) => Promise<void>;
}

/** Gives the page `waitUntilDrawn`, which waits until the first frame that shows something has been drawn. */
export async function addWaitUntilDrawn(page: Page): Promise<void> {
  await page.evaluate(() => {
    globalThis.waitUntilDrawn = async (isShown) => {
      do await new Promise(requestAnimationFrame);
      while (!isShown());
      const { port1, port2 } = new MessageChannel(); // a message is delivered after the frame
      await new Promise((resolve) => {
        port1.addEventListener('message', resolve);
        port1.start();
        port2.postMessage(null);
      });
    };
  });
}
