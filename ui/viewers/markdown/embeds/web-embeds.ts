import type { webEmbedBridge } from '#shared/previews/preview-bridge.ts';
import type { MembersOf } from '#shared/bridge-member.ts';
import type { WebEmbedPlace } from '#shared/previews/web-embed-records.ts';

type WebEmbedPort = MembersOf<typeof webEmbedBridge>['markdownWebEmbed'];

let port: WebEmbedPort | undefined;

/** Once, before any document is shown. */
export function connectWebEmbeds(connected: WebEmbedPort | undefined): void {
  port = connected;
}

export function canShowWebEmbeds(): boolean {
  return port !== undefined;
}

/**
 * Lays a page of the web over the element for as long as `signal` lasts. It follows the element wherever that goes, and
 * is cut off where the element is.
 *
 * @param onEnded The page has ended by itself.
 */
export async function showWebEmbed(
  element: HTMLElement,
  href: string,
  signal: AbortSignal,
  onEnded: () => void,
): Promise<void> {
  if (!port) throw new Error('Pages of the web can’t be shown here.');
  const { create, setBounds, destroy, onEnded: onAnyEnded } = port;
  const id = crypto.randomUUID();
  let place = measure(element);
  let frame = 0;

  /** Pictures and panes move the element without telling anybody. */
  function follow(): void {
    frame = requestAnimationFrame(follow);
    const next = measure(element);
    if (JSON.stringify(next) === JSON.stringify(place)) return;
    place = next;
    setBounds({ id, place });
  }

  const stopListening = onAnyEnded((ended) => {
    if (ended.id === id && !signal.aborted) onEnded();
  });
  signal.addEventListener('abort', () => {
    cancelAnimationFrame(frame);
    stopListening();
    destroy({ id });
  });
  frame = requestAnimationFrame(follow);
  await create({ id, href, place });
}

function measure(element: HTMLElement): WebEmbedPlace {
  const area = element.getBoundingClientRect();
  const pane = element.closest('.cm-scroller')!.getBoundingClientRect();
  // The find bar lies on top of the document.
  const bar = element.closest('.editor-find-host')?.querySelector('search')?.getBoundingClientRect();
  const barBottom = bar && bar.left < area.right && bar.right > area.left ? bar.bottom : 0;
  const [left, top] = [Math.max(area.left, pane.left), Math.max(area.top, pane.top, barBottom)];
  const [width, height] = [Math.min(area.right, pane.right) - left, Math.min(area.bottom, pane.bottom) - top];
  const { x, y } = area;
  return {
    area: { x, y, width: area.width, height: area.height },
    seen: width > 0 && height > 0 ? { x: left, y: top, width, height } : null,
  };
}
