/*
 * Answers GET and HEAD requests over local HTTP with files from the page's folder. A request
 * passes the checks of host, user and method before its path is looked up, and only then is a file
 * opened and streamed. What throws on the way ends as 404, or as a broken connection once the
 * headers are out.
 */
import { realpath } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { getMimeType } from '../files/file-format-policy.ts';
import { openFileRange } from '../files/open-file-range.ts';
import { isSameOrInsidePath } from '../files/path-policy.ts';
import { openRegularFile } from '../files/regular-file.ts';
import { listenForApp } from './app-address.ts';
import { isOfSameUser } from './is-of-same-user.ts';

export interface StaticFileServer {
  readonly port: number;
  close(): Promise<void>;
}

/**
 * Serves one page and what lies beside it. Nobody is asked before its scripts run, so they get what a website gets: no
 * other server of this machine or its network, and no hidden file. Websites get nothing at all, also when they have a
 * name that leads here, and neither do other users of this machine.
 */
export async function startStaticFileServer(
  pagePath: string,
  /** Besides those of this machine, which every browser uses. */
  hostName: string,
): Promise<StaticFileServer> {
  // `pagePath` must have no links in its folders: findFile compares resolved paths with this root,
  // and would refuse even the page.
  const root = path.dirname(pagePath);
  const server = createServer((request, response) => {
    serve(request, response).catch(() => {
      // The status can no longer change by then. Cutting the connection shows the browser that the
      // body is incomplete.
      if (response.headersSent) response.destroy();
      else refuse(response, 404, 'Not found');
    });
  });

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method, headers, url = '/' } = request;
    // Parsing drops the port and lowers the case: "LOCALHOST:20000" becomes "localhost".
    const { hostname } = new URL(`http://${headers.host}`);
    if (![hostName, '127.0.0.1', 'localhost'].includes(hostname))
      return refuse(response, 421, 'Unknown host');
    if (!(await isOfSameUser(request.socket))) return refuse(response, 403, 'Forbidden');
    if (method !== 'GET' && method !== 'HEAD') return refuse(response, 405, 'Method not allowed');

    const filePath = await findFile(new URL(url, 'http://127.0.0.1').pathname);
    const withBody = method === 'GET';
    const rangeHeader = withBody ? (headers.range ?? null) : null;
    const content = await openFileRange(await openRegularFile(filePath), { rangeHeader, withBody });
    if ('unsatisfiable' in content) {
      // `refuse` keeps this header, as writeHead merges its own with those already set.
      response.setHeader('content-range', `bytes */${content.size}`);
      return refuse(response, 416, 'Range not satisfiable');
    }
    const { start, end, size, partial, stream } = content;
    // `end` is the last byte sent, not the one after it: 0 to 99 of 500 gives a length of 100 and
    // "bytes 0-99/500".
    response.writeHead(partial ? 206 : 200, {
      ...CONTAINMENT,
      'content-type': getMimeType(filePath) ?? 'application/octet-stream',
      'content-length': end - start + 1,
      'accept-ranges': 'bytes',
      ...(partial && { 'content-range': `bytes ${start}-${end}/${size}` }),
    });
    if (stream) await pipeline(stream, response);
    else response.end();
  }

  async function findFile(pathname: string): Promise<string> {
    // Without its slash the name is resolved below the root: "/img/a.png" becomes "img/a.png". A
    // decoded name can still be absolute or climb, so the check comes after resolving.
    const name = pathname === '/' ? pagePath : decodeURIComponent(pathname).slice(1);
    // Links are followed first, so that one leading out of the folder is judged by its target. A
    // missing file throws here.
    const filePath = await realpath(path.resolve(root, name));
    // Only parts below the root count, so the folder itself may lie in a hidden one. ".." starts
    // with a dot too; the second check also covers another drive on Windows, where the relative
    // path has no "..".
    const isHidden = path
      .relative(root, filePath)
      .split(path.sep)
      .some((part) => part.startsWith('.'));
    if (isHidden || !isSameOrInsidePath(root, filePath)) throw new Error('Not found');
    return filePath;
  }

  const port = await listenForApp(server, hostName);
  return Object.freeze({
    port,
    async close() {
      // Closing first stops new connections, but would wait for those that browsers keep open;
      // these are cut next.
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      await closed;
    },
  });
}

/**
 * Sent with refusals as well as files.
 */
const CONTAINMENT = {
  'cache-control': 'no-store',
  'content-security-policy': 'treat-as-public-address',
  'cross-origin-resource-policy': 'same-origin',
};

function refuse(response: ServerResponse, status: number, reason: string): void {
  response.writeHead(status, { ...CONTAINMENT, 'content-type': 'text/plain; charset=utf-8' }).end(reason);
}
