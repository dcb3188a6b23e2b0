import { codedError } from '#shared/coded-error.ts';

/** The browser's own viewer loads a page for an error, too: only a question beforehand tells whether a PDF comes. */
export async function preflightPdfResource(
  address: string,
  maxBytes: number,
  signal: AbortSignal,
): Promise<void> {
  if (URL.parse(address)?.protocol !== 'marrovek-local:') throw refused('resource');
  const { ok, status, headers } = await fetch(address, {
    method: 'HEAD',
    cache: 'no-store',
    credentials: 'omit',
    redirect: 'error',
    signal,
  });
  if (!ok) throw refused(status === 413 ? 'limit' : 'resource');
  const type = headers.get('content-type')?.split(';')[0]?.trim().toLowerCase();
  const length = Number(headers.get('content-length') ?? Number.NaN);
  if (type !== 'application/pdf' || !Number.isSafeInteger(length) || length <= 0) throw refused('resource');
  if (length > maxBytes) throw refused('limit');
}

/** Without its tools, which look like another program's. */
export function configurePdfViewerUrl(address: string, firstPage: number): string {
  const page = firstPage > 1 ? `&page=${firstPage}` : '';
  return `${address}${address.includes('#') ? '&' : '#'}toolbar=0&navpanes=0${page}`;
}

function refused(reason: 'resource' | 'limit'): Error {
  return codedError(reason, `The address leads to no PDF that can be shown: ${reason}.`);
}
