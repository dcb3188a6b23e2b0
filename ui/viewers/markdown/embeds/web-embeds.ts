import type { EditorView } from '@codemirror/view';
import type { webEmbedBridge } from '#shared/previews/preview-bridge.ts';
import type { MembersOf } from '#shared/bridge-member.ts';
import type { WebEmbedPlace } from '#shared/previews/web-embed-records.ts';
import { createPrincipalFromView } from '../contract/principal.ts';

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
  view: EditorView,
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
  await create({ id, href, place, capability: createPrincipalFromView(view, 'web-embed') });
}

function measure(element: HTMLElement): WebEmbedPlace {
  const { x, y, width, height, ...area } = element.getBoundingClientRect().toJSON() as DOMRect;
  let { left, top, right, bottom } = area;
  // A document may lie in another one.
  for (let pane = findPane(element); pane; pane = findPane(pane.parentElement)) {
    const edges = pane.getBoundingClientRect();
    left = Math.max(left, edges.left);
    top = Math.max(top, edges.top);
    right = Math.min(right, edges.right);
    bottom = Math.min(bottom, edges.bottom);
  }
  const findBar = element.closest('.editor-find-host')?.querySelector('search')?.getBoundingClientRect();
  if (findBar && findBar.left < right && findBar.right > left) top = Math.max(top, findBar.bottom);
  const isSeen = right > left && bottom > top;
  return {
    area: { x, y, width, height },
    seen: isSeen ? { x: left, y: top, width: right - left, height: bottom - top } : null,
  };
}

function findPane(element: Element | null): Element | null {
  return element?.closest('.cm-scroller') ?? null;
}
