/*
 * Starts the page server on a temporary folder and talks to it without a browser, through plain
 * HTTP requests, WebSocket clients and raw connections. The setup fills the folder and reads the
 * port that ask and connect use by default. Server, links, sessions and the one page object are
 * shared, and the tests run in order, so files that one of them rewrites stay that way for the
 * next. The socket tests vouch for a ticket through links before or while a client connects with
 * it.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer, request, type IncomingMessage } from 'node:http';
import { connect as connectRaw, type AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { Frame, Page } from '../port.ts';
import { toTransportAddress } from '../transport-address.ts';
import { MOST_STRANGERS } from './connection-limit.ts';
import { createDocumentLinks } from './document-links.ts';
import { startPageServer, type PageServer } from './page-server.ts';
import { createWebSessions } from './web-session.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'marrovek-server-'));
const links = createDocumentLinks();
const sessions = createWebSessions(['marrovek-local', 'marrovek-plugin']);
let server: PageServer;
let port: number;

// Beside the page's own files, the folder gets what must stay out of reach: a file next to the
// page folder, one in a folder with a similar name, and a link that leads outside.
beforeAll(async () => {
  const pageFolder = path.join(folder, 'dist');
  mkdirSync(path.join(pageFolder, 'assets'), { recursive: true });
  writeFileSync(path.join(pageFolder, 'index.html'), 'page');
  writeFileSync(path.join(pageFolder, 'assets/a b.js'), 'script');
  writeFileSync(path.join(folder, 'secret.txt'), 'secret');
  // The name begins like that of the page folder, so comparing the beginnings of paths without a
  // separator would take it for a part of 'dist'.
  mkdirSync(path.join(folder, 'dist-2'));
  writeFileSync(path.join(folder, 'dist-2/secret.txt'), 'secret');
  symlinkSync(path.join(folder, 'secret.txt'), path.join(pageFolder, 'link.txt'));
  const schemes = [
    { name: 'marrovek-local', crossOrigin: true, streaming: true },
    { name: 'marrovek-plugin', crossOrigin: false, streaming: true },
  ];
  server = await startPageServer({ pageFolder, schemes, sessions, links });
  // The port is not known beforehand. It is the last part of the first host rule: one that ends in
  // ':4711' gives 4711.
  port = Number(server.hostRules[0]?.split(':').at(-1));
});
afterAll(async () => {
  await server.close();
  rmSync(folder, { recursive: true });
});

function ask(
  address: string,
  options: { port?: string | undefined; headers?: Record<string, string>; signal?: AbortSignal } = {},
): Promise<IncomingMessage> {
  // The address goes out as it is: a client of the platform would tidy it up first.
  const [, host = '', rest = ''] = /^http:\/\/([^/]*)(.*)$/.exec(address) ?? [];
  // Resolves as soon as the headers are there, with the body still unread; the caller reads or
  // destroys it. The connection goes to this machine, and the host from the address travels only
  // as a header, so any name can be tried without being looked up.
  return new Promise((resolve, reject) => {
    request({ port, path: rest, ...options, headers: { host, ...options.headers } }, resolve)
      .on('error', reject)
      .end();
  });
}

// Whatever names no file inside the page folder gets 404: a folder, a way up, coded slashes, the
// link outside, and escapes that are broken or stand for a null character. Hosts that the server
// does not answer for get 421. The host of a scheme gets 403 when its path lacks the secret of a
// session.
test.each([
  ['http://marrovek.localhost/index.html?1', 200, 'page'],
  ['http://marrovek.localhost/assets/a%20b.js', 200, 'script'],
  ['http://marrovek.localhost/assets', 404, ''],
  ['http://marrovek.localhost/../secret.txt', 404, ''],
  ['http://marrovek.localhost/assets/..%2f..%2fsecret.txt', 404, ''],
  ['http://marrovek.localhost/../dist-2/secret.txt', 404, ''],
  ['http://marrovek.localhost/link.txt', 404, ''],
  ['http://marrovek.localhost/%', 404, ''],
  ['http://marrovek.localhost/%00', 404, ''],
  ['http://127.0.0.1/index.html', 421, ''],
  ['http://marrovek.localhost.example.org/index.html', 421, ''],
  ['http://marrovek-local.localhost/file/TOKEN/a.txt', 403, ''],
])('%s answers %i', async (address, status, body) => {
  const answer = await ask(address);
  expect([answer.statusCode, await text(answer)]).toEqual([status, body]);
});

test('a rebuilt file shows at the next load, an unchanged one is not sent again', async () => {
  const address = 'http://marrovek.localhost/assets/a%20b.js';
  const { headers } = await ask(address);
  // Sends the tag of the first answer back, as a browser does with a file that it has kept. The
  // same tag gives 304 while the file is unchanged and the full new text once it was rewritten.
  const again = { headers: { 'if-none-match': headers.etag ?? '' } };
  expect((await ask(address, again)).statusCode).toBe(304);
  writeFileSync(path.join(folder, 'dist/assets/a b.js'), 'new script');
  expect(await text(await ask(address, again))).toBe('new script');
});

test('a development server takes the place of the folder', async () => {
  // Answers with the address and the accept header that reached it, so the test sees that both
  // were passed on, query included.
  const development = createServer(({ url, headers }, response) => {
    response.writeHead(200, { 'content-type': 'text/css' }).end(`${url} as ${headers.accept}`);
  }).listen(0);
  onTestFinished(() => void development.close());
  const { port: developmentPort } = development.address() as AddressInfo;
  const developmentServer = `http://localhost:${developmentPort}`;
  // Gets a folder without a main.css, so the answer can come only from the development server.
  const proxy = await startPageServer({
    pageFolder: folder,
    developmentServer,
    schemes: [],
    sessions,
    links,
  });
  onTestFinished(proxy.close);

  const proxyPort = proxy.hostRules[0]?.split(':').at(-1);
  const headers = { host: 'marrovek.localhost', accept: 'text/css' };
  const answer = await ask('http://marrovek.localhost/main.css?v=1', { port: proxyPort, headers });
  expect([answer.headers['content-type'], await text(answer)]).toEqual([
    'text/css',
    '/main.css?v=1 as text/css',
  ]);
});

test('the policy of a document holds from its first byte on', async () => {
  const policy = `<meta http-equiv="Content-Security-Policy" content="script-src 'self'" />`;
  writeFileSync(path.join(folder, 'dist/strict.html'), `<!doctype html>${policy}<title>Strict</title>`);
  const answer = await ask('http://marrovek.localhost/strict.html');
  // A policy in a meta element holds from where the parser meets it, one in a header for the whole
  // document. The server therefore moves it, and the element is gone from the text. By the
  // standard, frame-ancestors has no effect in a meta element at all.
  expect(answer.headers['content-security-policy']).toBe("frame-ancestors 'self'; script-src 'self'");
  expect(await text(answer)).toBe('<!doctype html><title>Strict</title>');
});

test('a session answers its own addresses only, under the names that the application gave', async () => {
  const [shared, first, second] = ['default', 'first', 'second'].map(sessions.session);
  // Turns an address of an own scheme into the HTTP address under which the server answers for
  // that session.
  const load = async (session = shared, address = '') =>
    ask(toTransportAddress(session!.transport, address) ?? address);
  // Both sessions serve the same scheme and put their name into the answer, which shows who
  // replied. The second one serves nothing and so gives 404.
  for (const [name, session] of Object.entries({ shared, first })) {
    session!.serve('marrovek-plugin', ({ url }) => new Response(`${name} ${url}`));
  }
  // The capital letter, the coded slash and the query must all reach the handler unchanged; it
  // sends back the address that it was given.
  const address = 'marrovek-plugin://Pack/a%2Fb/c.js?d=1';
  expect(await text(await load(shared, address))).toBe(`shared ${address}`);
  expect(await text(await load(first, address))).toBe(`first ${address}`);
  expect((await load(second, address)).statusCode).toBe(404);
  // Neither the host of another session nor a way up leads to its answers.
  const { secret } = first!.transport;
  // The secret of a session alone is not enough, it has to come with that session's own host.
  expect((await ask(`http://marrovek-plugin.localhost/${secret}/Pack/c.js`)).statusCode).toBe(403);
  // The way up ends at 'Pack', so the address can't climb to the part before it, where the secret
  // stands.
  expect(toTransportAddress(first!.transport, 'marrovek-plugin://Pack/../../x')).toMatch(/\/Pack\/x$/);
  // An ended session is refused with 403, unlike one that merely serves nothing.
  first!.end();
  expect((await load(first, address)).statusCode).toBe(403);
});

test('a stream waits for its reader and ends with it, also when it comes too late', async () => {
  const told: string[] = [];
  const lateReader = new AbortController();
  let pieces = 0;
  const { transport, serve } = sessions.session('default');
  const off = serve('marrovek-local', async ({ url, signal }) => {
    const gone = new Promise((resolve) => signal.addEventListener('abort', resolve));
    void gone.then(() => told.push('request'));
    // The reader leaves while the handler is still at work, and the handler waits for that before
    // it answers. The stream is thus handed over when nobody is there to read it, and it must be
    // cancelled all the same.
    if (url.endsWith('late')) {
      lateReader.abort();
      await gone;
    }
    const body = new ReadableStream<Uint8Array<ArrayBuffer>>({
      // Called whenever the stream has room, without an end, so the count shows how much the
      // server has taken.
      pull: (stream) => {
        pieces += 1;
        stream.enqueue(new Uint8Array(65_536));
      },
      cancel: () => void told.push('stream'),
    });
    return new Response(body);
  });
  const endless = toTransportAddress(transport, 'marrovek-local://endless') ?? '';
  const answer = await ask(endless);
  await expect.poll(() => pieces).toBeGreaterThan(10);
  // Nobody reads the answer, so the count has to come to rest once the buffers on the way are
  // full. A thousand pieces would be about 65 MB.
  expect(await settled(() => pieces)).toBeLessThan(1000);
  answer.destroy();
  // Both the request's signal and the stream hear that the reader is gone. Sorted, because either
  // may be told first.
  await expect.poll(() => told.toSorted()).toEqual(['request', 'stream']);

  await expect(ask(`${endless}/late`, { signal: lateReader.signal })).rejects.toThrow();
  await expect.poll(() => told.toSorted()).toEqual(['request', 'request', 'stream', 'stream']);
  off();
});

/**
 * Reads until two values 100 ms apart are the same. Readings of 12, 30 and 30 end the loop with
 * 30; a value that keeps changing goes on until the test runs out of time.
 */
async function settled(read: () => number): Promise<number> {
  for (let last = -1; last !== read();) {
    last = read();
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  return read();
}

const page = { id: 1, mainFrame: {} as Frame } as Page;

/**
 * Resolves in either case, with the open socket or with the message of the error, so a test can
 * compare refusals directly. The error listener stays on after the opening, so a later error does
 * not go unhandled.
 */
function connect(ticket: string, { host = 'marrovek.localhost', origin = 'http://marrovek.localhost' } = {}) {
  return new Promise<WebSocket | string>((resolve) => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}/${ticket}`, { origin, headers: { host } });
    socket.on('open', () => resolve(socket)).on('error', ({ message }) => resolve(message));
  });
}

test('a socket needs a ticket that the browser vouches for, and the right host and origin', async () => {
  const refused = 'Unexpected server response: 403';
  links.vouch('one', page, () => {});
  // Being refused for its origin or host does not use the ticket up: the same one still works two
  // lines further on.
  expect(await connect('one', { origin: 'https://example.org' })).toBe(refused);
  expect(await connect('one', { host: 'localhost', origin: 'http://localhost' })).toBe(refused);
  expect(await connect('one')).toBeInstanceOf(WebSocket);

  // Looked at only at the end of the test, since a ticket that nobody vouches for may have to wait
  // for its refusal.
  const waiting = [connect('one'), connect('never')]; // used up, and unknown
  // Comes before the browser has vouched for its ticket, and so has to wait. A second client with
  // the same ticket is refused meanwhile, and the first one gets in as soon as the ticket is
  // vouched for.
  const early = connect('two');
  expect(await connect('two')).toBe(refused);
  links.vouch('two', page, () => {});
  expect(await early).toBeInstanceOf(WebSocket);
  links.release(page);
  expect(await Promise.all(waiting)).toEqual([refused, refused]);
});

test('strangers who take up connections keep neither a page nor its socket out', async () => {
  links.vouch('lasting', page, () => {});
  const lasting = (await connect('lasting')) as WebSocket;
  // Twice as many connections as are allowed, and none of them sends anything. Without resume they
  // would not read, and so would not notice that the server has closed them.
  const strangers = Array.from({ length: 2 * MOST_STRANGERS }, () => connectRaw(port, '127.0.0.1').resume());
  onTestFinished(() => strangers.forEach((stranger) => stranger.destroy()));
  const open = () => strangers.filter(({ readyState }) => readyState === 'open').length;
  await expect.poll(open).toBeLessThanOrEqual(MOST_STRANGERS);
  // Both must hold while the strangers are still connected: a new request gets its answer, and the
  // socket opened before them stays open.
  expect((await ask('http://marrovek.localhost/index.html')).statusCode).toBe(200);
  expect(lasting.readyState).toBe(WebSocket.OPEN);
  links.release(page);
});

test('whoever breaks off a refused socket harms nothing', async () => {
  const socket = connectRaw(port, '127.0.0.1');
  // Written by hand, because a client library would not break off in the middle. The host is one
  // that gets refused, and the connection is reset as soon as the first bytes of the refusal
  // arrive.
  socket.write('GET / HTTP/1.1\r\nHost: localhost\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n');
  await new Promise((resolve) => {
    socket.on('close', resolve).once('data', () => socket.resetAndDestroy());
  });
  // An error that nobody hears would fail the run.
  expect((await ask('http://marrovek.localhost/index.html')).statusCode).toBe(200);
});

// The first message can't be parsed. The other two can, but name keys that lead to the prototype
// of objects or into the length of a value.
test.each([
  'garbage',
  '[{"channel":"a"},["__proto__","polluted"]]',
  '[{"port":1,"message":2},["payload","length"]]',
])('a page that sends %s loses its connection and harms nothing', async (message) => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  links.vouch('hostile', page, () => {});
  const socket = (await connect('hostile')) as WebSocket;
  const closed = new Promise((resolve) => socket.on('close', resolve));
  socket.send(message);
  // A second bad message right behind the first. The log must still have a single entry, so
  // nothing more is handled once the connection is lost.
  socket.send(new Uint8Array(1));
  await closed;
  // A fresh object would show the property if the message had reached the prototype that all plain
  // objects share.
  expect(({} as Record<string, unknown>)['polluted']).toBeUndefined();
  expect(log).toHaveBeenCalledOnce();
  log.mockRestore();
});
