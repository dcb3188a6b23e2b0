import { useEffect, useEffectEvent, useRef, type ReactNode } from 'react';
import { flushSync } from 'react-dom';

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

/** Nobody here reads what an app says to the window, but each message takes its time from whoever types there. */
const MOST_MESSAGES = 2_000;
const WITHIN_MS = 2_000;

interface SandboxedAppFrameProps {
  /** From `resolveAppPreviewFrameUrl`. */
  readonly url: string;
  readonly title: string;
  readonly busy: boolean;
  readonly onLoad: () => void;
  /** It floods the window with messages, which would otherwise take no key any more. */
  readonly onFlood: () => void;
}

export function SandboxedAppFrame({ url, title, busy, onLoad, onFlood }: SandboxedAppFrameProps): ReactNode {
  const frame = useRef<HTMLIFrameElement>(null);
  const end = useEffectEvent(() => flushSync(onFlood)); // anything later would wait behind all the messages
  useEffect(() => {
    let since = 0;
    let heard = 0;
    const listen = (event: MessageEvent): void => {
      if (!isWithin(event.source, frame.current?.contentWindow)) return;
      event.stopImmediatePropagation();
      const now = performance.now();
      if (now - since > WITHIN_MS) [since, heard] = [now, 0];
      heard += 1;
      if (heard > MOST_MESSAGES) end();
    };
    addEventListener('message', listen, true);
    return () => removeEventListener('message', listen, true);
  }, []);
  return (
    // oxlint-disable-next-line react/iframe-missing-sandbox -- with both rights, a page of another origin stays inside
    <iframe
      ref={frame}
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

/** Whether the sender is the page of the frame, or one inside it. */
function isWithin(source: MessageEventSource | null, page: Window | null | undefined): boolean {
  let sender = source as Window | null;
  while (sender && sender !== page && sender.parent !== sender) sender = sender.parent;
  return Boolean(page) && sender === page;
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
