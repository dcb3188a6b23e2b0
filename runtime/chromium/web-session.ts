import { randomBytes } from 'node:crypto';
import { lookup } from 'node:dns/promises';
import type { Frame, RequestKind, SessionRules, WebSession } from '../port.ts';
import { fromTransportAddress, toTransportAddress, type Transport } from '../transport-address.ts';

/** A web session, and what the browser's side of the runtime asks of it. */
export interface BrowserSession extends WebSession {
  /** For the scripts of the session's own pages: whoever has it can load what the session serves. */
  readonly transport: Transport;
  /** What becomes of a request that the browser holds. */
  decide(request: HeldRequest): Promise<'continue' | 'cancel' | { redirect: string }>;
  permits(ask: Parameters<SessionRules['permission']>[0]): boolean;
  allowsDownload(address: string): boolean;
  /** What the application calls an address that the browser reports. */
  ownAddress(address: string): string;
  /** Answers a request for one of the application's own addresses. */
  answer(request: Request): Promise<Response>;
}
interface HeldRequest {
  readonly address: string;
  /** The browser's own word, such as "Document" or "XHR". */
  readonly type: string;
  readonly frame: Frame | null;
  readonly referrer: string;
}

export interface WebSessions {
  session(name: string): BrowserSession;
  /** The session whose page loads this transport address. */
  find(address: string): BrowserSession | null;
}

type Answer = Parameters<WebSession['serve']>[1];

export function createWebSessions(schemes: readonly string[]): WebSessions {
  const sessions = new Map<string, BrowserSession>();

  function session(name: string): BrowserSession {
    const known = sessions.get(name);
    if (known) return known;
    const created = createWebSession(schemes, name === 'default', () => void sessions.delete(name));
    sessions.set(name, created);
    return created;
  }

  const find = (address: string) =>
    [...sessions.values()].find((candidate) => candidate.ownAddress(address) !== address) ?? null;
  return Object.freeze({ session, find });
}

function createWebSession(schemes: readonly string[], shared: boolean, end: () => void): BrowserSession {
  const transport: Transport = {
    schemes,
    partition: shared ? '' : `${randomBytes(8).toString('hex')}.`,
    secret: randomBytes(24).toString('base64url'),
  };
  const answers = new Map<string, Answer>();
  let rules: SessionRules | null = null;

  const ownAddress = (address: string) => fromTransportAddress(transport, address);

  async function decide(request: HeldRequest): ReturnType<BrowserSession['decide']> {
    const redirect = toTransportAddress(transport, request.address);
    if (redirect !== null) return { redirect }; // it comes back under that address, and is judged then
    try {
      const admitted = await rules?.request({
        address: ownAddress(request.address),
        kind: kindOf(request),
        frame: request.frame,
        referrer: ownAddress(request.referrer),
      });
      return (admitted ?? true) ? 'continue' : 'cancel';
    } catch (error) {
      console.error('A request was cancelled, because the rule for it failed:', error);
      return 'cancel';
    }
  }

  async function answer(request: Request): Promise<Response> {
    const serve = answers.get(new URL(request.url).protocol.slice(0, -1));
    return serve ? serve(request) : new Response(null, { status: 404 });
  }

  return Object.freeze({
    transport,
    decide,
    ownAddress,
    answer,
    permits: (ask: Parameters<SessionRules['permission']>[0]) => rules?.permission(ask) ?? false,
    allowsDownload: (address: string) => rules?.download(ownAddress(address)) ?? false,
    rule: (next: SessionRules) => void (rules = next),
    serve(scheme: string, serve: Answer) {
      if (answers.has(scheme)) throw new Error(`"${scheme}" is already served in this session.`);
      answers.set(scheme, serve);
      return () => {
        if (answers.get(scheme) === serve) answers.delete(scheme);
      };
    },
    // The system's resolver: the browser offers no question to its own, which may answer otherwise a moment later.
    async resolveHost(name: string) {
      const found = await lookup(name, { all: true });
      return found.map(({ address }) => address);
    },
    end,
  });
}

const KINDS: Readonly<Record<string, RequestKind>> = {
  Script: 'script',
  Stylesheet: 'style',
  Font: 'font',
  Image: 'image',
  Media: 'media',
  Fetch: 'fetch',
  XHR: 'fetch',
  EventSource: 'fetch',
};

function kindOf({ type, frame }: HeldRequest): RequestKind {
  if (type === 'Document') return frame?.parent ? 'frame-document' : 'main-document';
  return KINDS[type] ?? 'other';
}
