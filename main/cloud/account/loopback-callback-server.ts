import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { NativeTranslator } from '../../localization/native-catalog-loader.ts';
import { listenLocally } from '#local-api/app-servers/listen-locally.ts';
import { describeError } from '#shared/describe-error.ts';

/** Waits on this computer for the browser to come back from a sign-in. */
export interface LoopbackCallbackServer {
  /** Where the browser is to be sent. */
  readonly redirectUri: string;
  close(): void;
}

interface LoopbackCallbacks {
  /** Whether an address belongs to the sign-in. Others are refused, and the server goes on waiting. */
  isExpectedCallback(address: URL): boolean;
  /** Is called once at most; false when the sign-in has failed. */
  onCallback(address: URL): Promise<boolean>;
  readonly t: NativeTranslator;
}

const CALLBACK_PATH = '/auth/callback';
const MAX_CALLBACK_URL_LENGTH = 8 * 1024;

const NOT_RECOGNIZED = 'MarroVek sign-in callback was not recognized.';

export async function startLoopbackCallbackServer({
  isExpectedCallback,
  onCallback,
  t,
}: LoopbackCallbacks): Promise<LoopbackCallbackServer> {
  let isAccepted = false;

  async function answer(
    { method, url = '' }: IncomingMessage,
    response: ServerResponse,
  ): Promise<[status: number, message: string]> {
    if (method !== 'GET' || url.length > MAX_CALLBACK_URL_LENGTH) return [404, NOT_RECOGNIZED];
    const address = URL.parse(url, redirectUri);
    if (!address) return [404, NOT_RECOGNIZED];
    if (isAccepted) return [409, 'This MarroVek sign-in callback has already been used.'];
    if (address.pathname !== CALLBACK_PATH) return [404, NOT_RECOGNIZED];
    const isExpected = address.origin === new URL(redirectUri).origin && isExpectedCallback(address);
    if (!isExpected) return [400, 'MarroVek sign-in state did not match this Desktop request.'];
    isAccepted = true;
    server.close();
    // Browsers open connections that never ask anything, and the server would wait for those too.
    response.once('close', () => server.closeAllConnections());
    const isDone = await onCallback(address);
    return isDone ? [200, t('native.cloudSignIn.completed')] : [400, t('native.cloudSignIn.failed')];
  }

  const server = createServer((request, response) => {
    answer(request, response).then(
      ([status, message]) => respond(response, status, message),
      (error: unknown) => {
        console.warn('MarroVek loopback callback failed.', describeError(error));
        respond(response, 500, t('native.cloudSignIn.failed'));
      },
    );
  });
  const port = await listenLocally(server);
  server.unref();
  const redirectUri = `http://127.0.0.1:${port}${CALLBACK_PATH}`;

  return Object.freeze({
    redirectUri,
    close() {
      server.close();
      if (!isAccepted) server.closeAllConnections(); // else somebody still waits for the answer
    },
  });
}

function respond(response: ServerResponse, status: number, message: string): void {
  const page = `<!doctype html>
<html>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>MarroVek Desktop</title>
<style>:root { color-scheme: light dark } main { max-width: 32em; margin: 20vh auto; padding: 0 1em; font: 1em/1.5 system-ui }</style>
<main><h1>MarroVek Desktop</h1><p>${message}</p></main>
</html>
`;
  response.writeHead(status, {
    'Content-Type': 'text/html; charset=utf-8',
    'Content-Length': Buffer.byteLength(page),
    'Cache-Control': 'no-store',
    'Content-Security-Policy': "default-src 'none'; style-src 'unsafe-inline'",
    'Referrer-Policy': 'no-referrer',
    'X-Content-Type-Options': 'nosniff',
    Connection: 'close',
  });
  response.end(page);
}
