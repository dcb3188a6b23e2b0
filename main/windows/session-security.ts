import type { WebSession } from '#runtime/port.ts';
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
    request: ({ address, frame, referrer }) =>
      // The frame of a late request may be gone; its referrer still tells where it came from.
      !(isEmbeddedPdfFrame(frame) || isPdfViewerAddress(referrer)) || isAllowedPdfResource(address),
  });
}
