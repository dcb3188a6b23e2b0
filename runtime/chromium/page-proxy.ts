/*
 * Passes the path, query and accept header of a request to one fixed origin and streams the answer
 * back.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';

/** Lets a development server answer for the page's files. */
export function createPageProxy(server: string) {
  const { origin } = new URL(server);
  return async ({ url = '/', headers }: IncomingMessage, response: ServerResponse): Promise<void> => {
    const answer = await fetch(origin + url, { headers: { accept: headers.accept ?? '*/*' } });
    // The length and encoding headers stay behind, as fetch has already unpacked a compressed
    // body.
    response.writeHead(answer.status, {
      'content-type': answer.headers.get('content-type') ?? 'application/octet-stream',
      'cache-control': 'no-store',
    });
    if (answer.body) await pipeline(answer.body, response);
    else response.end();
  };
}
