import type { EditorView } from '@codemirror/view';
import type { webEmbedBridge } from '#shared/previews/preview-bridge.ts';
import type { MembersOf } from '#shared/bridge-member.ts';
import { followPlace } from '../../surface/follow-place.ts';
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
  const place = followPlace(element, signal, (next) => setBounds({ id, place: next }));
  const stopListening = onAnyEnded((ended) => {
    if (ended.id === id && !signal.aborted) onEnded();
  });
  signal.addEventListener('abort', () => {
    stopListening();
    destroy({ id });
  });
  await create({ id, href, place, capability: createPrincipalFromView(view, 'web-embed') });
}
