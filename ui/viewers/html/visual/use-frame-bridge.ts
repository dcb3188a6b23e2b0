import { useEffect, useRef } from 'react';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import { decodeHtmlBridgeMessage, type HtmlFrameMessage, type HtmlHostMessage } from './bridge-messages.ts';

const ANSWER_MS = 5_000;

interface FrameBridge {
  readonly send: (message: HtmlHostMessage) => void;
  /** For every load of the frame. */
  readonly connect: (frame: HTMLIFrameElement) => void;
}

/** Talks with the script in the page that is edited, once that has said which elements it has. */
export function useFrameBridge(
  sessionId: string,
  targetIds: ReadonlySet<string>,
  onMessage: (message: HtmlFrameMessage) => void,
  onSilence: () => void,
): FrameBridge {
  const port = useRef<MessagePort | null>(null);
  const timer = useRef(0);
  const isKnown = useRef(false);

  const receive = useStableEventCallback((from: MessagePort, data: unknown) => {
    const message = from === port.current ? decodeHtmlBridgeMessage(data) : null;
    if (!message) return;
    if (message.type === 'ready') {
      const ids = new Set(message.ids);
      const fits =
        ids.size === message.ids.length && ids.size === targetIds.size && ids.isSubsetOf(targetIds);
      if (isKnown.current || !fits) return;
      isKnown.current = true;
      clearTimeout(timer.current);
    } else if (!isKnown.current && message.type !== 'viewport' && message.type !== 'pointer') return;
    onMessage(message);
  });
  const send = useStableEventCallback((message: HtmlHostMessage) => port.current?.postMessage(message));
  const connect = useStableEventCallback((frame: HTMLIFrameElement) => {
    port.current?.close();
    const { port1, port2 } = new MessageChannel();
    port.current = port1;
    isKnown.current = false;
    clearTimeout(timer.current);
    timer.current = window.setTimeout(onSilence, ANSWER_MS);
    port1.addEventListener('message', ({ data }) => receive(port1, data));
    port1.start();
    // A page in a sandbox has no origin that could be named.
    frame.contentWindow?.postMessage({ type: 'marrovek-html-connect', session: sessionId }, '*', [port2]);
  });
  useEffect(
    () => () => {
      clearTimeout(timer.current);
      port.current?.close();
      port.current = null;
    },
    [],
  );
  return { send, connect };
}
