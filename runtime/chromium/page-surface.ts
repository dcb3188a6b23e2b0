import type { Off, Rect, Size } from '../port.ts';
import type { PagePlace } from './browser-page.ts';
import type { BridgeContext } from './native-paths.ts';

// What the runtime does to a page from outside: its picture, its look and its sound.

/** A page that is not drawn never answers. */
const PICTURE_MS = 2000;

/**
 * PNG bytes; null when nothing can be drawn. The part is cut out by a script: to take a picture of a part alone, the
 * browser would lay just that part over the whole window, where the user sees it.
 *
 * @param run Evaluates in the page, in the world of the runtime's own scripts.
 */
export async function capturePage(
  place: PagePlace,
  run: (expression: string) => Promise<string>,
  area: Rect,
  size: Size,
): Promise<Uint8Array | null> {
  if (!place.isVisible()) return null;
  const { x, y } = place.area();
  const capture = async () => {
    const { data } = await place.session.send('Page.captureScreenshot', {
      format: 'png',
      optimizeForSpeed: true,
    });
    return run(cutScript(data, { ...area, x: x + area.x, y: y + area.y }, size));
  };
  const timer = Promise.withResolvers<null>();
  const timeout = setTimeout(timer.resolve, PICTURE_MS, null);
  try {
    const picture = await Promise.race([capture(), timer.promise]);
    return picture === null ? null : Buffer.from(picture, 'base64');
  } catch {
    return null; // the page has gone meanwhile
  } finally {
    clearTimeout(timeout);
  }
}

function cutScript(picture: string, { x, y, width, height }: Rect, size: Size): string {
  const part = [x, y, width, height].map((length) => `${length} * devicePixelRatio`).join();
  return `(async () => {
    const whole = new Blob([Uint8Array.fromBase64('${picture}')]);
    const part = await createImageBitmap(whole, ${part}, {
      resizeWidth: ${size.width}, resizeHeight: ${size.height}, resizeQuality: 'high',
    });
    const canvas = new OffscreenCanvas(part.width, part.height);
    canvas.getContext('bitmaprenderer').transferFromImageBitmap(part);
    return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer()).toBase64();
  })()`;
}

/** Scripts cannot see the sheet, and no policy of the page applies to it. */
export async function addStyleSheet({ session, contextId }: BridgeContext, css: string): Promise<Off> {
  const { result } = await session.send('Runtime.evaluate', {
    contextId,
    expression: `(() => {
      const sheet = new CSSStyleSheet();
      sheet.replaceSync(${JSON.stringify(css)});
      document.adoptedStyleSheets.push(sheet);
      return sheet;
    })()`,
  });
  const objectId = result.objectId ?? '';
  return () => {
    const remove = `function () {
      document.adoptedStyleSheets = document.adoptedStyleSheets.filter((sheet) => sheet !== this);
    }`;
    // Both fail when the document has gone, and its sheets with it.
    session.send('Runtime.callFunctionOn', { objectId, functionDeclaration: remove }).catch(() => {});
    session.send('Runtime.releaseObject', { objectId }).catch(() => {});
  };
}

/**
 * Silences what the document plays now and will play, or ends that. The browser itself can mute whole windows only.
 * For the world of the runtime's own scripts.
 */
export function muteScript(muted: boolean): string {
  return muted
    ? `self.silenced ??= new Set();
      self.silence ??= ({ target }) => {
        if (!(target instanceof HTMLMediaElement) || target.muted) return;
        silenced.add(target);
        target.muted = true;
      };
      addEventListener('play', silence, true);
      for (const target of document.querySelectorAll('audio, video')) silence({ target });`
    : `if (self.silenced) {
        removeEventListener('play', silence, true);
        for (const media of silenced) media.muted = false;
        silenced.clear();
      }`;
}
