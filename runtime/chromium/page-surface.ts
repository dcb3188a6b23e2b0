import type { Off, Rect, Size } from '../port.ts';
import type { PagePlace } from './browser-page.ts';
import type { BridgeContext } from './native-paths.ts';

// What the runtime does to a page from outside: its picture, its look and its sound.

/** A page that is not drawn never answers. */
const PICTURE_MS = 2000;

/** PNG bytes; null when nothing can be drawn. */
export async function capturePage(place: PagePlace, area: Rect, size: Size): Promise<Uint8Array | null> {
  if (!place.isVisible()) return null;
  const { x, y } = place.area();
  const picture = place.session.send('Page.captureScreenshot', {
    format: 'png',
    clip: { ...area, x: x + area.x, y: y + area.y, scale: scaleFor(area, size) },
  });
  const timer = Promise.withResolvers<null>();
  const timeout = setTimeout(timer.resolve, PICTURE_MS, null);
  try {
    const answer = await Promise.race([picture, timer.promise]);
    return answer && Buffer.from(answer.data, 'base64');
  } catch {
    return null; // the page has gone meanwhile
  } finally {
    clearTimeout(timeout);
  }
}

/** The browser rounds both sides of the picture: the middle of the scales that give exactly this size. */
function scaleFor(area: Rect, size: Size): number {
  const least = Math.max((size.width - 0.5) / area.width, (size.height - 0.5) / area.height);
  const most = Math.min((size.width + 0.5) / area.width, (size.height + 0.5) / area.height);
  return (least + most) / 2;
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
    session.send('Runtime.callFunctionOn', { objectId, functionDeclaration: remove }).catch(() => {}); // the document has gone, and its sheets with it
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
