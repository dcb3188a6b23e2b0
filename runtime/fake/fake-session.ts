/*
 * Plays a web session whose requests are answered by registered functions instead of a network. A
 * fetch has to pass the session's rules, then goes to the answer for its scheme, and its body
 * comes back wrapped so that an abort still reaches the source. While no rules are set, requests
 * are admitted but permissions and downloads are refused.
 */
import type { Frame, Page, RequestKind, SessionRules, WebSession } from '../port.ts';

type Answer = Parameters<WebSession['serve']>[1];

export interface FakeSession {
  readonly session: WebSession;
  admits(ask: Parameters<SessionRules['request']>[0]): Promise<boolean>;
  permits(ask: Parameters<SessionRules['permission']>[0]): boolean;
  downloads(address: string): boolean;
  fetch(address: string, options: FetchOptions & { frame: Frame }): Promise<Response>;
}
export interface FetchOptions {
  method?: string;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  kind?: RequestKind;
}

export function createFakeSession(findAddresses: (host: string) => readonly string[]): FakeSession {
  const answers = new Map<string, Answer>();
  let rules: SessionRules | null = null;

  const session: WebSession = Object.freeze({
    rule: (next: SessionRules) => void (rules = next),
    serve(scheme: string, answer: Answer) {
      if (answers.has(scheme)) throw new Error(`"${scheme}" is already served in this session.`);
      answers.set(scheme, answer);
      // Takes away only its own answer, so a late call does not remove one that was registered for
      // the scheme since.
      return () => {
        if (answers.get(scheme) === answer) answers.delete(scheme);
      };
    },
    resolveHost: async (name: string) => findAddresses(name),
    end() {},
  });

  async function admits(ask: Parameters<SessionRules['request']>[0]): Promise<boolean> {
    try {
      return rules === null || (await rules.request(ask));
    } catch {
      // A rule that throws or rejects counts as a refusal, so a broken rule lets nothing through.
      return false;
    }
  }

  async function fetch(address: string, options: FetchOptions & { frame: Frame }): Promise<Response> {
    const { frame, kind = 'fetch', method = 'GET', headers = {}, signal } = options;
    if (!(await admits({ address, kind, frame, referrer: referrerOf(frame.address, address) }))) {
      throw new TypeError(`Blocked by the session's rules: ${address}`);
    }
    // `protocol` ends with a colon, "http:" for instance, while schemes are registered without it.
    const answer = answers.get(new URL(address).protocol.slice(0, -1));
    if (!answer) throw new TypeError(`Nothing serves ${address}`);
    // The rules were awaited, so the signal may have aborted meanwhile; a listener added now would
    // not hear of it.
    signal?.throwIfAborted();
    const cancelled = new AbortController();
    signal?.addEventListener('abort', () => cancelled.abort(signal.reason), { once: true });
    const response = await answer(new Request(address, { method, headers, signal: cancelled.signal }));
    // An answer may ignore the signal and still return, but the fetch has to fail all the same.
    cancelled.signal.throwIfAborted();
    // A null body stays null, because a status such as 204 does not allow a body.
    const body = response.body && followReader(response.body, cancelled);
    return new Response(body, response);
  }

  return Object.freeze({
    session,
    admits,
    permits: (ask: { name: string; page: Page; mainFrame: boolean; address: string }) =>
      rules?.permission(ask) ?? false,
    downloads: (address: string) => rules?.download(address) ?? false,
    fetch,
  });
}

/** Another origin learns no more than the page's own. */
function referrerOf(from: string, to: string): string {
  // Pages outside http and https send no referrer at all.
  const { protocol, origin, href } = new URL(from);
  if (!protocol.startsWith('http')) return '';
  return origin === new URL(to).origin ? href : `${origin}/`;
}

/** Reads no faster than the page does, and cancels the source with the page's request. */
function followReader(
  source: ReadableStream<Uint8Array<ArrayBuffer>>,
  cancelled: AbortController,
): ReadableStream<Uint8Array<ArrayBuffer>> {
  const reader = source.getReader();
  return new ReadableStream(
    {
      start(stream) {
        cancelled.signal.addEventListener('abort', () => {
          reader.cancel(cancelled.signal.reason).catch(() => {});
          stream.error(cancelled.signal.reason);
        });
      },
      async pull(stream) {
        const { done, value } = await reader.read();
        // Cancelling the reader ends a waiting read with `done`. The stream has already ended by
        // then, and closing it again would throw.
        if (cancelled.signal.aborted) return;
        if (done) stream.close();
        else stream.enqueue(value);
      },
      cancel: (reason) => cancelled.abort(reason),
    },
    { highWaterMark: 0 },
  );
}
