/*
 * Sets up a private message channel with the page in the frame and passes its messages on. The
 * page announces itself with the session's id and gets one end of a new channel; its `ready` must
 * then list exactly the expected elements. Until that fits, only viewport and pointer messages go
 * through. A timer started when the frame loads reports silence if no fitting `ready` comes, and
 * questions about styles go over the same channel, one at a time.
 */
import { useEffect, useRef, type RefObject } from 'react';
import { fieldsOf } from '#shared/fields.ts';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import { decodeHtmlBridgeMessage, type HtmlFrameMessage, type HtmlHostMessage } from './bridge-messages.ts';

const ANSWER_MS = 5_000;
const STYLE_CHECK_MS = 3_000;

/** What the page tells by itself. */
export type HtmlFrameNews = Exclude<HtmlFrameMessage, { readonly type: 'style-check' }>;

interface FrameBridge {
  readonly send: (message: HtmlHostMessage) => void;
  /** By then the page has been heard of, or something is wrong. */
  readonly onFrameLoad: () => void;
  /** Only the engine that draws the page knows whether it understands a value. Null when another was asked about since. */
  readonly understandsStyle: (id: string, property: string, value: string) => Promise<boolean | null>;
}

interface StyleQuestion {
  readonly request: string;
  readonly answer: (isUnderstood: boolean | null) => void;
}

/** Talks with the script in the page that is edited, once that has said which elements it has. */
export function useFrameBridge(
  frame: RefObject<HTMLIFrameElement | null>,
  sessionId: string,
  targets: ReadonlyMap<string, unknown>,
  onMessage: (message: HtmlFrameNews) => void,
  onSilence: () => void,
): FrameBridge {
  const port = useRef<MessagePort | null>(null);
  const timer = useRef(0);
  const isKnown = useRef(false);
  const question = useRef<StyleQuestion | null>(null);

  const receive = useStableEventCallback((from: MessagePort, data: unknown) => {
    // Messages from a port that a newer connection has replaced are dropped.
    const message = from === port.current ? decodeHtmlBridgeMessage(data) : null;
    if (!message) return;
    if (message.type === 'ready') {
      const ids = new Set(message.ids);
      // Without duplicates, of equal size and a subset means the same set. For targets a and b,
      // the list a, a fails the first test and a alone the second.
      const fits = ids.size === message.ids.length && ids.size === targets.size && ids.isSubsetOf(targets);
      // A list that doesn't fit leaves the timer running, so it ends like silence.
      if (isKnown.current || !fits) return;
      isKnown.current = true;
      clearTimeout(timer.current);
    } else if (!isKnown.current && message.type !== 'viewport' && message.type !== 'pointer') return;
    if (message.type === 'style-check') answerQuestion(message.request, message.supported);
    else onMessage(message);
  });
  const send = useStableEventCallback((message: HtmlHostMessage) => port.current?.postMessage(message));
  function answerQuestion(request: string, isUnderstood: boolean): void {
    // The timeout isn't cancelled by an answer, and a late answer may belong to an older question;
    // both stop here, as the request no longer matches.
    if (question.current?.request !== request) return;
    question.current.answer(isUnderstood);
    question.current = null;
  }
  const understandsStyle = useStableEventCallback((id: string, property: string, value: string) => {
    // One question is open at a time; the older one resolves to null, so its caller doesn't wait
    // on.
    question.current?.answer(null);
    const { promise, resolve: answer } = Promise.withResolvers<boolean | null>();
    const request = crypto.randomUUID();
    question.current = { request, answer };
    // No answer in time counts as not understood. This also settles the promise when no port is
    // connected and `send` does nothing.
    setTimeout(() => answerQuestion(request, false), STYLE_CHECK_MS);
    send({ type: 'check-style', request, id, property, value });
    return promise;
  });
  const onFrameLoad = useStableEventCallback(() => {
    clearTimeout(timer.current);
    // The page may have become known before its frame finished loading; then there is nothing to
    // wait for.
    if (!isKnown.current) timer.current = window.setTimeout(onSilence, ANSWER_MS);
  });
  const connect = useStableEventCallback(({ source, data }: MessageEvent) => {
    const page = frame.current?.contentWindow;
    if (!page || source !== page) return;
    const { type, session } = fieldsOf(data);
    if (type !== 'marrovek-html-here' || session !== sessionId) return;
    // A page that announces itself again gets a new channel and has to send its `ready` anew.
    port.current?.close();
    const { port1, port2 } = new MessageChannel();
    port.current = port1;
    isKnown.current = false;
    port1.addEventListener('message', (message) => receive(port1, message.data));
    // A port listened to with `addEventListener` delivers nothing until it is started.
    port1.start();
    // A page in a sandbox has no origin that could be named.
    page.postMessage({ type: 'marrovek-html-connect', session: sessionId }, '*', [port2]);
  });
  useEffect(() => {
    addEventListener('message', connect);
    return () => {
      removeEventListener('message', connect);
      clearTimeout(timer.current);
      port.current?.close();
      port.current = null;
    };
  }, [connect]);
  return { send, onFrameLoad, understandsStyle };
}
