import { getMimeType } from '#local-api/files/file-format-policy.ts';
import type { ViewerPackContribution } from '#shared/plug-ins/viewer-pack-records.ts';
import { createTurns } from '#shared/turns.ts';

export interface PackFiles {
  /** Where the page of the pack is, and how the addresses of its other files begin. */
  readonly entry: string;
  readonly root: string;
  answer(request: Request): Promise<Response>;
}

interface PackFilesSetup {
  readonly contribution: Pick<ViewerPackContribution, 'pluginId' | 'contentHash' | 'viewer'>;
  /** Of the windows' pages: nobody else may show the pack in a frame. */
  readonly windowOrigin: string;
  /** Fails for whatever was not in the signed archive. */
  readFile(path: string): Promise<Uint8Array>;
}

export const PLUGIN_PROTOCOL_SCHEME = 'marrovek-plugin';
/** Each is read and checked as a whole. Browsers ask for six, and the others wait. */
const MAX_READS = 4;
/** Packs share an origin with nobody. These would outlive their views, and no rule for requests sees what they load. */
const LASTING_WORKER = /^(?:service|shared)worker$/;

/** Serves the page of a pack the files of its own version, and no other. */
export function createPackFiles({ contribution, windowOrigin, readFile }: PackFilesSetup): PackFiles {
  const { pluginId, contentHash, viewer } = contribution;
  const root = `${PLUGIN_PROTOCOL_SCHEME}://${pluginId}/${contentHash}/`;
  const inTurn = createTurns(MAX_READS);
  const headers = {
    'cache-control': 'no-store',
    'content-security-policy': buildPluginContentSecurityPolicy(windowOrigin, viewer.runtime),
    'cross-origin-resource-policy': 'same-origin',
    'x-content-type-options': 'nosniff',
  };
  // Without the policy, the scripts of a mere "Not found" could open sockets.
  const refuse = (status: number, reason: string) => new Response(reason, { status, headers });

  async function answer(request: Request): Promise<Response> {
    const { method, url } = request;
    if (method !== 'GET' && method !== 'HEAD') return refuse(405, 'Method not allowed');
    const path = url.startsWith(root) ? decodePath(url.slice(root.length)) : null;
    const isLasting = LASTING_WORKER.test(request.headers.get('sec-fetch-dest') ?? '');
    if (path === null || isLasting) return refuse(404, 'Not found');
    try {
      const bytes = await inTurn(() => readFile(path));
      return new Response(method === 'GET' ? new Uint8Array(bytes) : null, {
        headers: {
          ...headers,
          'content-type': getMimeType(path) ?? 'application/octet-stream',
          'content-length': String(bytes.length),
        },
      });
    } catch (error) {
      console.warn(`${PLUGIN_PROTOCOL_SCHEME} request failed:`, error);
      return refuse(404, 'Not found');
    }
  }

  const entry = root + viewer.entry.split('/').map(encodeURIComponent).join('/');
  return Object.freeze({ entry, root, answer });
}

/** Null where a part of it would be another path once it is decoded. */
function decodePath(address: string): string | null {
  const [path = ''] = address.split(/[?#]/, 1);
  try {
    const parts = path.split('/').map(decodeURIComponent);
    return parts.some((part) => part === '' || /[/\\]/.test(part)) ? null : parts.join('/');
  } catch {
    return null;
  }
}

/** The pack may load its own files, the document, and what it makes of them. */
function buildPluginContentSecurityPolicy(
  windowOrigin: string,
  runtime: ViewerPackContribution['viewer']['runtime'],
): string {
  const document = 'marrovek-resource:';
  return [
    "default-src 'none'",
    "base-uri 'none'",
    "object-src 'none'",
    `frame-ancestors ${windowOrigin}`, // a view is a frame over the page of its window
    "form-action 'none'",
    `script-src 'self'${runtime.includes('wasm') ? " 'wasm-unsafe-eval'" : ''}`,
    "style-src 'self' 'unsafe-inline'",
    `font-src 'self' data: blob: ${document}`,
    `img-src 'self' data: blob: ${document}`,
    `media-src 'self' blob: ${document}`,
    `connect-src 'self' data: blob: ${document}`, // with the line to the application; models keep pictures in blobs
    `worker-src ${runtime.includes('worker') ? "'self' blob:" : "'none'"}`,
    "frame-src 'none'",
  ].join('; ');
}
