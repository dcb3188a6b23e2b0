import { readFile, realpath, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import path from 'node:path';

const MEDIA_TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
};

/** Kept, but asked for again: a new build shows at the next load. */
const HEADERS = {
  'cache-control': 'no-cache',
  'x-content-type-options': 'nosniff',
  // Websites that the same browser shows can name these addresses too.
  'cross-origin-resource-policy': 'same-origin',
  'content-security-policy': "frame-ancestors 'self'",
  // What is not refused by the browser's own switch: devices, and what a page could ask for without a prompt.
  'permissions-policy': [
    'usb',
    'serial',
    'hid',
    ...(process.platform === 'linux' ? [] : ['bluetooth']), // unknown there, and each document would complain
    'local-fonts',
    'camera',
    'microphone',
    'geolocation',
    'display-capture',
  ]
    .map((ability) => `${ability}=()`)
    .join(', '),
};

/** Serves the files inside one folder; links that lead out of it count as missing. */
export function createPageFolder(folder: string) {
  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    if (request.method !== 'GET' && request.method !== 'HEAD') {
      response.writeHead(405, HEADERS).end();
      return;
    }
    const file = await findFile(folder, request.url ?? '/');
    if (file === null) {
      response.writeHead(404, HEADERS).end();
      return;
    }
    if (path.extname(file.path) === '.html') {
      answerDocument(request, response, await readFile(file.path, 'utf8'));
      return;
    }
    const etag = `"${file.size}-${file.mtimeMs}"`;
    if (request.headers['if-none-match'] === etag) {
      response.writeHead(304, { ...HEADERS, etag }).end();
      return;
    }
    const content = await readFile(file.path);
    const type = MEDIA_TYPES[path.extname(file.path).toLowerCase()] ?? 'application/octet-stream';
    const lasting = LASTING_NAME.test(request.url ?? '') ? LASTING : {};
    response.writeHead(200, {
      ...HEADERS,
      ...lasting,
      etag,
      'content-type': type,
      'content-length': content.length,
    });
    response.end(request.method === 'HEAD' ? undefined : content);
  };
}

/** The build puts a digest of the content into such a name, so the browser needn't ask for it a second time. */
const LASTING_NAME = /^\/assets\/[^/?]+-[\w-]{8}\.\w+$/;
const LASTING = { 'cache-control': 'max-age=31536000, immutable' };

const POLICY = /<meta\s+http-equiv="Content-Security-Policy"\s+content="([^"&]*)"\s*\/?>/;

/**
 * The policy that a document states in its head becomes a header. So it holds for everything that runs in the page,
 * and the browser loads at once what the head names: behind such a <meta> it goes from one script to the next.
 */
function answerDocument({ method }: IncomingMessage, response: ServerResponse, markup: string): void {
  const [element = '', policy = ''] = POLICY.exec(markup) ?? [];
  const content = Buffer.from(markup.replace(element, ''));
  response.writeHead(200, {
    ...HEADERS,
    'content-security-policy': `${HEADERS['content-security-policy']}; ${policy}`,
    'content-type': MEDIA_TYPES['.html'],
    'content-length': content.length,
  });
  response.end(method === 'HEAD' ? undefined : content);
}

async function findFile(folder: string, address: string) {
  try {
    const name = decodeURIComponent(address.replace(/[?#].*$/s, ''));
    const [root, found] = await Promise.all([realpath(folder), realpath(path.join(folder, name))]);
    const status = await stat(found);
    if (!found.startsWith(root + path.sep) || !status.isFile()) return null;
    return { path: found, size: status.size, mtimeMs: status.mtimeMs };
  } catch {
    return null; // missing, not readable, or no name that a file could have
  }
}
