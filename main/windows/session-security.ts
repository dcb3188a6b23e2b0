import type { Frame, RequestKind, WebSession } from '#runtime/port.ts';
import { parseWebEmbedAddress } from '#shared/previews/web-embed-address.ts';
import { isAllowedPdfResource, isEmbeddedPdfFrame, isPdfViewerAddress } from './pdf-containment.ts';
import { isTrustedApplicationFrameUrl } from '../trusted-ipc.ts';

/**
 * What the pages of the application's windows may do. A session has one set of rules: whatever else these pages
 * should be refused belongs in here.
 */
export function installEmbeddedContentSessionSecurity(session: WebSession, applicationUrl: string): void {
  const isApplication = (address: string) => isTrustedApplicationFrameUrl(address, applicationUrl);
  session.rule({
    permission: ({ name, page, mainFrame, address }) =>
      name === 'clipboard-sanitized-write' &&
      mainFrame &&
      isApplication(page.mainFrame.address) &&
      isApplication(address),
    download: () => true,
    request({ address, kind, frame, referrer }) {
      // The frame of a late request may be gone; its referrer still tells where it came from.
      if (isEmbeddedPdfFrame(frame) || isPdfViewerAddress(referrer)) return isAllowedPdfResource(address);
      return !isOfDocument(kind, frame) || isAllowedInDocument(address, applicationUrl);
    },
  });
}

/** Pictures in the page itself, and all that a web page of a project names while it is only looked at. */
function isOfDocument(kind: RequestKind, frame: Frame | null): boolean {
  if (!frame?.parent) return kind === 'image' || kind === 'media';
  const isLongPage = frame.address === 'about:srcdoc' && frame.parent.parent === null; // it has no address of its own
  return isLongPage || frame.address.startsWith('marrovek-local:');
}

/**
 * Documents name pictures of the web, which load as soon as they are opened. Their servers can lead on to anywhere: never
 * to this machine and its network, where a request alone may change something.
 */
function isAllowedInDocument(address: string, applicationUrl: string): boolean {
  const url = URL.parse(address);
  const isFromWeb = url && /^https?:$/.test(url.protocol) && url.origin !== new URL(applicationUrl).origin;
  return !isFromWeb || parseWebEmbedAddress(address) !== null;
}
