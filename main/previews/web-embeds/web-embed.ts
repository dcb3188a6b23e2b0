import type { AppWindow, DesktopRuntime, WebSession } from '#runtime/port.ts';
import { isPublicAddress, parseWebEmbedAddress } from '#shared/previews/web-embed-address.ts';
import type { ExternalNavigationService } from '../../platform/external-navigation.ts';
import {
  createOverlaidPage,
  type OverlaidPage,
  type OverlaidPageSetup,
} from '../../windows/native-surfaces/overlaid-page.ts';

export interface WebEmbedSetup extends OverlaidPageSetup {
  readonly runtime: OverlaidPageSetup['runtime'] & Pick<DesktopRuntime, 'windowOf'>;
  readonly externalNavigation: Pick<ExternalNavigationService, 'openDetached'>;
}

/** A page of the web over a document. */
export interface WebEmbed extends Pick<OverlaidPage, 'place' | 'end'> {
  /** Completes when the page has loaded and is seen. */
  load(): Promise<void>;
}

/** The page has a session of its own, no rights, and no way into this machine's network. */
export function createWebEmbed(
  { externalNavigation, ...setup }: WebEmbedSetup,
  window: AppWindow,
  address: string,
  onEnded: () => void,
): WebEmbed {
  const { origin } = new URL(address);
  const isOwnSite = (target: string) => URL.parse(target)?.origin === origin;
  const { page, session, ...overlaid } = createOverlaidPage(setup, window, {
    admits: async ({ address: target, kind }) =>
      (kind !== 'main-document' || isOwnSite(target)) && isPublicTarget(target, session),
    onEnded,
  });

  /** Only what somebody has clicked leads anywhere, and it leads to the browser. */
  async function leave(target: string): Promise<void> {
    const isClicked = await page.spendPress().catch(() => false);
    if (isClicked && !page.destroyed) externalNavigation.openDetached(target);
  }

  page.on('navigate', (event) => {
    const isInside = event.frame !== page.mainFrame; // the rule for requests judges it
    if (isInside || (event.redirect && isOwnSite(event.address))) return;
    event.refuse();
    if (!event.redirect) void leave(event.address);
  });
  page.on('new-window', ({ address: target }) => void externalNavigation.openDetached(target));

  return Object.freeze({
    async load() {
      if (!(await isPublicTarget(address, session))) throw new Error('The page is not a public one.');
      await overlaid.load(address);
    },
    place: overlaid.place,
    end: overlaid.end,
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
