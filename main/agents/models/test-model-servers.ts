import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { onTestFinished } from 'vitest';

/** The only way out of a company's network. It tells where others want to go, and lets nobody out. */
export async function startTestProxy() {
  const wanted: string[] = [];
  const server = createServer();
  server.on('connect', ({ url }: IncomingMessage, socket: Duplex) => {
    wanted.push(String(url));
    socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
  });
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  return { wanted, address: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

/**
 * A model server that answers each path with a record, a text or a status. To undefined it stays silent, and a path that
 * it lacks is not found.
 */
export async function startTestServer(
  answers: Readonly<Record<string, (request: IncomingMessage) => unknown>>,
  port = 0,
) {
  const requests: IncomingMessage[] = [];
  const server = createServer((request, response) => {
    requests.push(request);
    const answer = answers[request.url ?? ''];
    if (!answer) return void response.writeHead(404).end();
    const value = answer(request);
    if (typeof value === 'number') response.writeHead(value, { location: '/elsewhere' }).end();
    else if (value !== undefined) response.end(typeof value === 'string' ? value : JSON.stringify(value));
  });
  await new Promise<void>((resolve) => void server.listen(port, '127.0.0.1', resolve));
  const address = server.address() as AddressInfo;
  return Object.freeze({
    baseUrl: `http://127.0.0.1:${address.port}/v1`,
    port: address.port,
    requests,
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      await new Promise((resolve) => void server.close(resolve));
    },
  });
}
