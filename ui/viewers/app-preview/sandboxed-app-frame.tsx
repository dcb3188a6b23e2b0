import type { ReactNode } from 'react';

/** It may use its own cookies and storage. It opens no window, leads the page nowhere and saves nothing. */
const APP_FRAME_SANDBOX = 'allow-forms allow-scripts allow-same-origin';

const APP_FRAME_PERMISSIONS = [
  'camera',
  'microphone',
  'geolocation',
  'display-capture',
  'midi',
  'payment',
  'usb',
  'serial',
  'clipboard-read',
  'clipboard-write',
]
  .map((feature) => `${feature} 'none'`)
  .join('; ');

interface SandboxedAppFrameProps {
  /** From `resolveAppPreviewFrameUrl`. */
  readonly url: string;
  readonly title: string;
  readonly busy: boolean;
  readonly onLoad: () => void;
}

export function SandboxedAppFrame({ url, title, busy, onLoad }: SandboxedAppFrameProps): ReactNode {
  return (
    // oxlint-disable-next-line react/iframe-missing-sandbox -- with both rights, a page of another origin stays inside
    <iframe
      className="app-frame"
      data-marrovek-app-frame="true"
      src={url}
      title={title}
      sandbox={APP_FRAME_SANDBOX}
      allow={APP_FRAME_PERMISSIONS}
      referrerPolicy="no-referrer"
      aria-busy={busy}
      onLoad={onLoad}
    />
  );
}

/** Null for what must not be shown. A frame with the origin of this page could take off its own sandbox. */
export function resolveAppPreviewFrameUrl(
  address: string | null | undefined,
  hostOrigin: string | undefined = globalThis.location?.origin,
): string | null {
  const url = address ? URL.parse(address) : null;
  if (!url || !/^https?:$/.test(url.protocol) || url.hostname === '') return null;
  if (url.username !== '' || url.password !== '' || url.origin === hostOrigin) return null;
  return url.href;
}
