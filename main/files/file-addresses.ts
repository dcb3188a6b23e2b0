import { randomUUID } from 'node:crypto';
import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { explained } from '#local-api/files/explained-failure.ts';
import { getMimeType } from '#local-api/files/file-format-policy.ts';
import {
  resolveExistingWorkspaceDisplayPath,
  resolveExistingWorkspacePath,
} from '#local-api/files/path-policy.ts';
import { readRegularFile } from '#local-api/files/regular-file.ts';
import { getWorkspaceFileVersion } from '#local-api/files/versioned-write.ts';
import { openPdfResource } from '#local-api/workspace/pdf-resource.ts';
import type { RequestEvent } from '#runtime/port.ts';
import { buildLocalFileCapabilityUrl, parseLocalFileUrl } from './addresses/local-file-address.ts';
import {
  MAX_SNAPSHOT_BYTES,
  type LocalFileCapabilityStore,
  type ResourceSnapshot,
} from './addresses/local-file-capabilities.ts';

/** Gives viewers an address for a file, in place of its path. */
export interface FileAddresses {
  addressFile(
    event: RequestEvent,
    rootPath: string,
    request: { readonly path: string; readonly purpose?: unknown; readonly expectedVersion?: unknown },
  ): Promise<{ readonly url: string }>;
  /**
   * An address for HTML that the page has made of a file. A frame that loads it is a document of its own, without the
   * page's policies and without its rights. Nothing is written to disk.
   */
  addressDocument(
    event: RequestEvent,
    rootPath: string,
    request: { readonly path?: unknown; readonly content?: unknown; readonly interactive?: unknown },
  ): Promise<{ readonly url: string }>;
  /** False when the address is not one of this page's. */
  revoke(event: RequestEvent, address: unknown): boolean;
}

const MAX_ADDRESS_LENGTH = 16_384;
const MAX_VERSION_LENGTH = 256;
const HTML_NAME = /\.x?html?$/i;

export function createFileAddresses(capabilities: LocalFileCapabilityStore): FileAddresses {
  function issue(
    { page, frame }: RequestEvent,
    file: Omit<Parameters<LocalFileCapabilityStore['issue']>[0], 'senderId'>,
  ): { url: string } {
    // Whatever its document held was returned when it went; nobody would return this.
    if (frame.gone) throw new Error('The page that asked for the file is gone.');
    const token = capabilities.issue({ ...file, senderId: page.id });
    return { url: buildLocalFileCapabilityUrl({ ...file, token }) };
  }

  const addressFile: FileAddresses['addressFile'] = async (event, rootPath, request) => {
    const { purpose = 'file-preview', expectedVersion } = request;
    if (purpose !== 'file-preview' && purpose !== 'markdown-asset') {
      throw new Error('Local file capability purpose is invalid.');
    }
    // An author types the name of a picture as it looks.
    const resolve =
      purpose === 'markdown-asset' ? resolveExistingWorkspaceDisplayPath : resolveExistingWorkspacePath;
    const filePath = await resolve(rootPath, request.path);
    const status = await explained('Unable to resolve local file resource', lstat(filePath));
    if (!status.isFile()) throw new Error('Local file resource must be a regular file.');

    const relativePath = relativePathOf(rootPath, filePath);
    const mimeType = getMimeType(relativePath);
    if (mimeType === 'application/pdf') await openPdfResource(rootPath, relativePath); // else its viewer stays empty
    let snapshot: ResourceSnapshot | undefined;
    if (expectedVersion !== undefined) {
      if (purpose !== 'file-preview' || status.size > MAX_SNAPSHOT_BYTES) {
        throw new Error('Versioned preview input exceeds its supported scope or size.');
      }
      snapshot = await readVersion(filePath, expectedVersion);
    }
    // An HTML file also loads what lies beside it.
    const withFolder = purpose === 'file-preview' && HTML_NAME.test(relativePath);
    return issue(event, {
      rootPath,
      relativePath,
      scope: withFolder ? 'directory' : 'exact',
      purpose,
      ...(snapshot && { snapshot }),
    });
  };

  const addressDocument: FileAddresses['addressDocument'] = async (event, rootPath, request) => {
    const { path: requested, content, interactive } = request;
    const unsupported = 'Unsupported preview document.';
    if (typeof requested !== 'string' || !HTML_NAME.test(requested)) throw new Error(unsupported);
    if (typeof content !== 'string' || content.length > MAX_SNAPSHOT_BYTES) throw new Error(unsupported);
    const bytes = new TextEncoder().encode(content);
    if (bytes.length > MAX_SNAPSHOT_BYTES) throw new Error(unsupported);

    const filePath = await resolveExistingWorkspacePath(rootPath, requested);
    if (!(await lstat(filePath)).isFile()) throw new Error('Preview requires a regular file.');
    const relativePath = relativePathOf(rootPath, filePath);
    return issue(event, {
      rootPath,
      relativePath,
      scope: 'exact',
      purpose: 'document-projection',
      snapshot: { bytes, version: randomUUID(), interactive: interactive === true },
    });
  };

  function revoke({ page }: RequestEvent, address: unknown): boolean {
    if (typeof address !== 'string' || address.length > MAX_ADDRESS_LENGTH) return false;
    const file = parseLocalFileUrl(address);
    return file !== null && capabilities.revoke(file.token, page.id);
  }

  return Object.freeze({ addressFile, addressDocument, revoke });
}

/** The bytes that a viewer's text was read from, so that both show the same, whatever is saved meanwhile. */
async function readVersion(filePath: string, expectedVersion: unknown): Promise<ResourceSnapshot> {
  if (typeof expectedVersion !== 'string' || expectedVersion.length > MAX_VERSION_LENGTH) {
    throw new Error('Invalid resource version.');
  }
  const bytes = await readRegularFile(filePath, MAX_SNAPSHOT_BYTES);
  if (getWorkspaceFileVersion(bytes) !== expectedVersion) {
    throw new Error('Resource version changed while preparing preview input.');
  }
  return { bytes, version: expectedVersion };
}

function relativePathOf(rootPath: string, filePath: string): string {
  return path.relative(rootPath, filePath).replaceAll(path.sep, '/');
}
