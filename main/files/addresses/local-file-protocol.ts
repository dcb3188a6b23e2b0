import { parseSingleByteRange } from '#local-api/files/byte-range.ts';
import { getMimeType } from '#local-api/files/file-format-policy.ts';
import type { FileRange, RangeRequest } from '#local-api/files/open-file-range.ts';
import { PICTURE_HEADER_BYTES, readPictureSize } from '#local-api/files/picture-size.ts';
import { canonicalizeWorkspacePath } from '#local-api/workspace/canonical-folder.ts';
import { openPdfResource, PdfResourceError } from '#local-api/workspace/pdf-resource.ts';
import { openWorkspaceFileRangeStream } from '#local-api/workspace/workspace-reads.ts';
import type { Off, WebSession } from '#runtime/port.ts';
import { isTooLargeToDraw } from '#shared/files/drawable-picture.ts';
import { PAGE_WITH_SCRIPTS_CSP, SAFE_HTML_PREVIEW_CSP } from '#shared/files/html-preview-policy.ts';
import { answerFileRange } from './answer-file-range.ts';
import { parseLocalFileUrl } from './local-file-address.ts';
import type {
  LocalFileCapability,
  LocalFileCapabilityStore,
  ResourceSnapshot,
} from './local-file-capabilities.ts';
import { getTrustedCorsOrigin } from './trusted-cors-origin.ts';

interface LocalFileProtocol {
  readonly session: WebSession;
  readonly capabilities: Pick<LocalFileCapabilityStore, 'resolve'>;
  isOpenWorkspaceRoot(canonicalPath: string): boolean;
  readonly applicationUrl: string;
}

type Headers = Readonly<Record<string, string>>;

const SAFE_HEADERS: Headers = {
  'cache-control': 'no-store',
  'referrer-policy': 'no-referrer', // the addresses are secret
  'x-content-type-options': 'nosniff',
};

/** Serves the files that the windows' viewers were given an address for. */
export function registerLocalFileProtocol(protocol: LocalFileProtocol): Off {
  const { session, capabilities, isOpenWorkspaceRoot, applicationUrl } = protocol;

  return session.serve('marrovek-local', async (request) => {
    if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(405, 'Method not allowed');
    const address = parseLocalFileUrl(request.url);
    if (address === null) return refuse(404, 'Not found');
    const capability = capabilities.resolve(address);
    if (capability === null) return refuse(403, 'Forbidden');
    const origin = corsOriginOf(request, capability, applicationUrl);
    if (origin === false) return refuse(403, 'Forbidden');

    const root = await canonicalizeWorkspacePath(capability.rootPath);
    // The window may return the address or close the folder at any moment.
    const isLive = () => isOpenWorkspaceRoot(root) && capabilities.resolve(address) !== null;
    if (!isLive()) return refuse(403, 'Forbidden');

    const headers = { ...SAFE_HEADERS, ...documentHeaders(capability), ...corsHeaders(origin) };
    try {
      if (await isTooLargeForPage(capability)) return refuse(413, 'Picture too large', headers);
      const content = await openContent(request, capability);
      if (isLive()) return answerFileRange(content, { ...headers, ...contentHeaders(capability) });
      if ('stream' in content) await content.stream?.cancel();
      return refuse(403, 'Forbidden', headers);
    } catch (error) {
      if (!(error instanceof PdfResourceError)) return refuse(404, 'Not found', headers);
      const reason = error.status === 413 ? 'PDF preview limit exceeded' : 'Invalid PDF resource';
      return refuse(error.status, reason, headers);
    }
  });
}

function refuse(status: number, reason: string, headers: Headers = SAFE_HEADERS): Response {
  return new Response(reason, { status, headers });
}

/**
 * An HTML preview has no origin of its own, so its fonts and modules are asked for as if from elsewhere. They may load;
 * what its scripts could read, and send to anybody, may not.
 */
function corsOriginOf(request: Request, { scope }: LocalFileCapability, applicationUrl: string) {
  const isPreview = scope === 'directory' && request.headers.get('origin') === 'null';
  const isPart = ['font', 'script'].includes(request.headers.get('sec-fetch-dest') ?? '');
  return isPreview && isPart ? 'null' : getTrustedCorsOrigin(request, applicationUrl);
}

function corsHeaders(origin: string | null): Headers {
  if (origin === null) return {};
  return {
    'access-control-allow-origin': origin,
    'access-control-expose-headers': 'Content-Range', // tells the size of the file
    vary: 'Origin',
  };
}

/**
 * Whatever a frame or a window shows from here stays in a sandbox. Without one it would share its origin with the files
 * of all projects. A document knows its own address, so it gets no network to tell it to.
 */
function documentHeaders({ purpose, relativePath, snapshot }: LocalFileCapability): Headers {
  if (getMimeType(relativePath) === 'application/pdf') return {}; // the browser's own viewer needs its rights
  const runsScripts = purpose === 'document-projection' && !snapshot?.interactive;
  return {
    'content-security-policy': runsScripts
      ? `sandbox allow-scripts; ${PAGE_WITH_SCRIPTS_CSP}`
      : `sandbox allow-downloads allow-popups allow-popups-to-escape-sandbox; ${SAFE_HTML_PREVIEW_CSP}`,
  };
}

function contentHeaders({ purpose, relativePath, snapshot }: LocalFileCapability): Headers {
  const mimeType = purpose === 'document-projection' ? 'text/html; charset=utf-8' : getMimeType(relativePath);
  return {
    'content-type': mimeType ?? 'application/octet-stream',
    'accept-ranges': 'bytes',
    ...(snapshot && { etag: `"${snapshot.version}"` }),
  };
}

/** A page with such a picture would stay empty: the browser shows nothing of it until it has drawn the whole. */
async function isTooLargeForPage({ scope, rootPath, relativePath }: LocalFileCapability): Promise<boolean> {
  if (scope !== 'directory' || !getMimeType(relativePath)?.startsWith('image/')) return false;
  const range = { rangeHeader: `bytes=0-${PICTURE_HEADER_BYTES - 1}`, withBody: true };
  const header = await openWorkspaceFileRangeStream(rootPath, relativePath, range);
  if ('unsatisfiable' in header) return false;
  const size = readPictureSize(Buffer.from(await new Response(header.stream).arrayBuffer()));
  return size !== null && isTooLargeToDraw(size);
}

async function openContent(
  { method, headers }: Request,
  { rootPath, relativePath, snapshot }: LocalFileCapability,
): Promise<FileRange> {
  const request = { rangeHeader: headers.get('range'), withBody: method === 'GET' };
  if (getMimeType(relativePath) === 'application/pdf') {
    return openPdfResource(rootPath, relativePath, request);
  }
  if (snapshot) return openSnapshot(snapshot, request);
  const rangeHeader = method === 'GET' ? request.rangeHeader : null; // HEAD asks for the size of the file
  return openWorkspaceFileRangeStream(rootPath, relativePath, { ...request, rangeHeader });
}

function openSnapshot({ bytes }: ResourceSnapshot, { rangeHeader, withBody }: RangeRequest): FileRange {
  const range = parseSingleByteRange(rangeHeader, bytes.length);
  if ('unsatisfiable' in range) return range;
  const stream = withBody ? new Blob([bytes.subarray(range.start, range.end + 1)]).stream() : null;
  return { ...range, stream };
}
