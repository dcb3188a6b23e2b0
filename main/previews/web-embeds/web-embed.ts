import { randomUUID } from 'node:crypto';
import type { AppWindow, DesktopRuntime, WebSession } from '#runtime/port.ts';
import { isPublicAddress, parseWebEmbedAddress } from '#shared/previews/web-embed-address.ts';
import type { WebEmbedPlace } from '#shared/previews/web-embed-records.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import type { ExternalNavigationService } from '../../platform/external-navigation.ts';
import type { NativeSurfaces } from '../../windows/native-surfaces/native-surfaces.ts';

export interface WebEmbedSetup {
  readonly runtime: DesktopRuntime;
  readonly surfaces: Pick<NativeSurfaces, 'occlusion' | 'pointer'>;
  readonly externalNavigation: Pick<ExternalNavigationService, 'openDetached'>;
}

/** A page of the web over a document. */
export interface WebEmbed {
  /** Completes when the page has loaded and is seen. */
  load(): Promise<void>;
  place(place: WebEmbedPlace): void;
  end(): void;
}

const LOAD_MS = 15_000;

/** The page has a session of its own, no rights, and no way into this machine's network. */
export function createWebEmbed(
  { runtime, surfaces, externalNavigation }: WebEmbedSetup,
  window: AppWindow,
  address: string,
  onEnded: () => void,
): WebEmbed {
  const { origin } = new URL(address);
  const name = `web-embed-${randomUUID()}`;
  const session = runtime.session(name);
  const isOwnSite = (target: string) => URL.parse(target)?.origin === origin;
  session.rule({
    permission: () => false,
    download: () => false,
    request: async ({ address: target, kind }) =>
      (kind !== 'main-document' || isOwnSite(target)) && isPublicTarget(target, session),
  });
  const view = runtime.openView({ session: name });
  const { page } = view;
  let place: WebEmbedPlace | null = null;
  let isLoaded = false;
  let isOccluded = false;
  let isEnded = false;

  function draw(): void {
    const { visible, minimized } = window.state();
    if (place?.seen) view.place(place.area, place.seen);
    const isShown = isLoaded && !isOccluded && place?.seen != null;
    view.show(isShown);
    page.mute(!isShown || !visible || minimized);
  }

  /** Only what somebody has clicked leads anywhere, and it leads to the browser. */
  async function openOutside(target: string): Promise<void> {
    const isClicked = await page.hasUserActivation().catch(() => false);
    if (isClicked && !page.destroyed) externalNavigation.openDetached(target);
  }

  function end(): void {
    if (isEnded) return;
    isEnded = true;
    for (const off of offs) off();
    if (!window.closed) window.removeView(view);
    page.close();
    session.wipe().catch((error: unknown) => console.warn('Unable to clear a web embed:', error));
    onEnded();
  }

  window.addView(view);
  const offs = [
    page.on('navigate', (event) => {
      const isInside = event.frame !== page.mainFrame; // the rule for requests judges it
      if (isInside || (event.redirect && isOwnSite(event.address))) return;
      event.refuse();
      if (!event.redirect) void openOutside(event.address);
    }),
    page.on('new-window', (event) => void openOutside(event.address)),
    page.on('crashed', end),
    page.on('unresponsive', end),
    page.on('destroyed', end),
    ...(['hidden', 'shown', 'minimized', 'restored'] as const).map((change) => window.on(change, draw)),
    surfaces.occlusion.register({
      ownerWebContentsId: window.page.id,
      setOccluded(occluded) {
        isOccluded = occluded;
        draw();
      },
    }),
    surfaces.pointer.register({
      ownerWebContentsId: window.page.id,
      ownerWebContents: window.page,
      ownerWindow: window,
      surfaceView: view,
    }),
  ];

  async function load(): Promise<void> {
    if (!(await isPublicTarget(address, session))) throw new Error('The page is not a public one.');
    await waitAtMost(page.load(address), LOAD_MS, 'The page takes too long.');
    isLoaded = true;
    draw();
  }

  return Object.freeze({
    load,
    place(next: WebEmbedPlace) {
      place = next;
      if (!isEnded) draw();
    },
    end,
  });
}

/** A public name may lead into the machine's own network: all that it stands for is looked at. */
async function isPublicTarget(target: string, session: Pick<WebSession, 'resolveHost'>): Promise<boolean> {
  const address = parseWebEmbedAddress(target);
  if (address === null) return false;
  const { hostname } = new URL(address);
  if (hostname.startsWith('[') || isPublicAddress(hostname)) return true;
  const found = await session.resolveHost(hostname).catch(() => []);
  return found.length > 0 && found.every(isPublicAddress);
}
