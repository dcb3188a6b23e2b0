import path from 'node:path';

/**
 * What viewers get instead of a path:
 *
 *     marrovek-local://file/TOKEN/file-preview/report.pdf
 *
 * The token stands for one file, or for the folder of an HTML file, whose pictures and styles follow the purpose.
 */
export interface LocalFileAddress {
  readonly token: string;
  readonly purpose: string;
  /** The file's name, or its path inside the folder. */
  readonly requestPath: string;
}

export type LocalFilePurpose = 'file-preview' | 'markdown-asset' | 'document-projection';

export function buildLocalFileCapabilityUrl(file: {
  readonly token: string;
  readonly purpose: LocalFilePurpose;
  readonly relativePath: string;
}): string {
  const name = encodeURIComponent(path.posix.basename(file.relativePath));
  return `marrovek-local://file/${file.token}/${file.purpose}/${name}`;
}

/** Null for any other address. A fragment is for the viewer; it names no part of the file. */
export function parseLocalFileUrl(address: string): LocalFileAddress | null {
  const url = URL.parse(address);
  if (url?.protocol !== 'marrovek-local:' || url.host !== 'file') return null;
  if (url.username || url.password || url.search) return null;
  try {
    const segments = url.pathname.split('/').filter(Boolean).map(decodeURIComponent);
    const [token, purpose, ...requestPath] = segments;
    if (token === undefined || purpose === undefined || requestPath.length === 0) return null;
    return { token, purpose, requestPath: requestPath.join('/') };
  } catch {
    return null; // a broken escape
  }
}
