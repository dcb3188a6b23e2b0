import type { Frame, Page } from '#runtime/port.ts';
import { parseWebEmbedAddress } from '#shared/previews/web-embed-address.ts';
import {
  findSafeExternalUrl,
  hasControlCharacter,
  type ExternalNavigationService,
} from '../platform/external-navigation.ts';
import { isAllowedPdfResource, isEmbeddedPdfFrame } from './pdf-containment.ts';
import { isTrustedApplicationFrameUrl } from '../trusted-ipc.ts';

type NavigationDecision =
  | { readonly action: 'allow-application' }
  | { readonly action: 'open-external'; readonly url: string }
  | { readonly action: 'deny' };

/** Keeps a window's page on the application: links to elsewhere open in the system's browser or nowhere. */
export function installWindowNavigationSecurity(
  page: Page,
  applicationUrl: string,
  externalNavigation: Pick<ExternalNavigationService, 'openDetached'>,
): void {
  /** Frames that have been sent to the web, and nowhere else yet. */
  const onTheirWay = new WeakSet<Frame>();

  page.on('navigate', (event) => {
    const { address, frame, redirect } = event;
    if (frame.parent !== null) {
      const isPublic = parseWebEmbedAddress(address) !== null;
      if (!redirect && isPublic && frame.address === 'about:blank') onTheirWay.add(frame);
      const refused =
        (isEmbeddedPdfFrame(frame) && !isAllowedPdfResource(address)) ||
        // For the browser this is still the window's own wish, which may lead to this machine and its network. Nobody was
        // asked about that, as for an app that names such an address itself.
        (redirect && !isPublic && onTheirWay.has(frame));
      if (refused || shouldBlockEmbeddedFrameNavigation(address, applicationUrl)) event.refuse();
      return;
    }
    const decision = classifyWindowNavigation(address, applicationUrl);
    if (decision.action === 'allow-application') return;
    event.refuse();
    if (decision.action === 'open-external') externalNavigation.openDetached(decision.url);
  });

  page.on('new-window', ({ address }) => {
    const decision = classifyWindowNavigation(address, applicationUrl);
    if (decision.action === 'open-external') externalNavigation.openDetached(decision.url);
  });
}

function classifyWindowNavigation(address: string, applicationUrl: string): NavigationDecision {
  if (hasControlCharacter(address)) return { action: 'deny' };
  if (isTrustedApplicationFrameUrl(address, applicationUrl)) return { action: 'allow-application' };
  const url = findSafeExternalUrl(address);
  // What a relative link names is not on the web: only this application knows its host.
  const isOwnHost = URL.parse(address)?.hostname === new URL(applicationUrl).hostname;
  return url === null || isOwnHost ? { action: 'deny' } : { action: 'open-external', url };
}

/**
 * Previews run other people's scripts in frames with an origin of their own. Such a frame must never get the
 * application's origin, whatever else its address says, nor a server at another port of its host: the browser would run
 * that in the window's own process.
 */
function shouldBlockEmbeddedFrameNavigation(address: string, applicationUrl: string): boolean {
  const target = URL.parse(address);
  return target === null || URL.parse(target.origin)?.hostname === new URL(applicationUrl).hostname;
}
