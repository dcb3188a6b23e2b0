import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { pipeline } from 'node:stream/promises';
import type { EngineSetup } from '../port.ts';
import { toTransportPolicy } from '../transport-address.ts';
import { limitConnections } from './connection-limit.ts';
import type { DocumentLinks } from './document-links.ts';
import { createPageFolder } from './page-folder.ts';
import { createPageProxy } from './page-proxy.ts';
import type { BrowserSession, WebSessions } from './web-session.ts';

// An import statement would also load all that stands behind `fetch`, and the browser waits for this server.
const { createServer } = process.getBuiltinModule('node:http');

/** More than all cookies that a browser keeps for one domain. */
const MAX_HEADER_BYTES = 2 ** 20;
/** Most servers refuse whoever comes with twice as many. */
const MAX_COOKIE_LENGTH = 8_000;

export const PAGE_HOST = 'marrovek.localhost';
/** Holds nothing: a page that is sent there stays blank. */
export const NOWHERE = `http://${PAGE_HOST}/`;

export interface PageServer {
  /** For the browser's `--host-resolver-rules`: it finds these hosts here. */
  readonly hostRules: readonly string[];
  close(): Promise<void>;
}
export interface PageServerSetup extends Omit<EngineSetup, 'switches'> {
  sessions: WebSessions;
  links: DocumentLinks;
}

/**
 * One listener serves all that pages load from the application, and the host tells what it is:
 *
 *     marrovek.localhost                   the files of the page folder
 *     marrovek-local[.PARTITION].localhost an own scheme, of the shared session or of a private one
 *
 * Every program of this machine can reach it, and so can every website that the browser shows. The page's files
 * are no secret, an own scheme wants its session's secret in the address, and a socket a ticket that the browser
 * vouches for.
 */
export async function startPageServer(setup: PageServerSetup): Promise<PageServer> {
  const { pageFolder, developmentServer, schemes, sessions, links } = setup;
  const servePageFile = developmentServer ? createPageProxy(developmentServer) : createPageFolder(pageFolder);
  const schemeOf = (host: string) =>
    schemes.find(({ name }) => host.startsWith(`${name}.`) && host.endsWith('.localhost'));

  const server = createServer({ maxHeaderSize: MAX_HEADER_BYTES }, (request, response) => {
    serve(request, response).catch((error: unknown) => {
      if (response.headersSent) response.destroy();
      else response.writeHead(500).end();
      if (!response.closed) console.error(`${request.method} of an own address failed:`, error);
    });
  });

  const connections = limitConnections(server);

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    connections.touch(request.socket);
    const host = request.headers.host ?? '';
    const scheme = schemeOf(host);
    if (`http://${host}${request.url}` === NOWHERE) {
      response.writeHead(204).end();
    } else if (host === PAGE_HOST) {
      // Nobody sets any here. Pages whose hosts lie below this one can set them for the whole domain, and so keep the
      // windows, and each other, from loading ever again.
      const { cookie = '' } = request.headers;
      if (cookie.length > MAX_COOKIE_LENGTH) response.setHeader('clear-site-data', '"cookies"');
      await servePageFile(request, response);
    } else if (scheme === undefined) {
      response.writeHead(421).end();
    } else if (scheme.crossOrigin && request.method === 'OPTIONS') {
      admitCrossOrigin(request, response);
    } else {
      const address = `http://${host}${request.url}`;
      const session = sessions.find(address);
      if (session === null) {
        response.writeHead(403).end();
        return;
      }
      connections.trust(request.socket);
      await answerFrom(session, address, request, response);
    }
  }

  server.on('upgrade', (request, socket, head) => {
    socket.on('error', () => {}); // whoever hangs up is not missed; unheard, it would end this process
    const { host = '', origin } = request.headers;
    if ((host === PAGE_HOST || schemeOf(host)) && origin === `http://${host}`)
      links.admit(request, socket, head, () => connections.trust(request.socket));
    else socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n');
  });

  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  setImmediate(links.prepare); // the browser's process starts before that
  const { port } = server.address() as AddressInfo;
  const hosts = [PAGE_HOST, ...schemes.flatMap(({ name }) => [`${name}.localhost`, `${name}.*.localhost`])];
  return Object.freeze({
    hostRules: hosts.map((host) => `MAP ${host}:80 127.0.0.1:${port}`),
    async close() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  });
}

/** The browser asks before unusual requests; whether a page may read the answer is still for the answer to say. */
function admitCrossOrigin({ headers }: IncomingMessage, response: ServerResponse): void {
  response
    .writeHead(204, {
      'access-control-allow-origin': headers.origin ?? 'null',
      'access-control-allow-methods': 'GET, HEAD',
      'access-control-allow-headers': headers['access-control-request-headers'] ?? '',
    })
    .end();
}

async function answerFrom(
  session: BrowserSession,
  address: string,
  { method = 'GET', headers }: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const reader = new AbortController();
  const request = new Request(session.ownAddress(address), {
    method,
    headers: headers as Record<string, string>,
    signal: reader.signal,
  });
  response.on('close', () => {
    // Naming the request here also keeps it alive: one that is collected no longer tells its signal's listeners.
    const reason = new DOMException(`The page no longer reads ${request.url}`, 'AbortError');
    if (!response.writableFinished) reader.abort(reason);
  });
  const answer = await session.answer(request);
  if (reader.signal.aborted) {
    await answer.body?.cancel();
    return;
  }
  const policy = answer.headers.get('content-security-policy');
  response.writeHead(answer.status, {
    ...Object.fromEntries(answer.headers),
    ...(policy !== null && { 'content-security-policy': toTransportPolicy(session.transport, policy) }),
  });
  if (answer.body === null) {
    response.end();
    return;
  }
  try {
    await pipeline(answer.body, response);
  } catch (error) {
    if (!reader.signal.aborted) throw error;
  }
}
