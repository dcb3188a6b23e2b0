import { randomBytes } from 'node:crypto';
import path from 'node:path';
import type { LocalFileAddress, LocalFilePurpose } from './local-file-address.ts';

/**
 * Which files the windows' viewers may load. Whoever knows a token may read what it stands for, until the window that
 * asked returns it, closes the folder or goes away.
 */
export interface LocalFileCapabilityStore {
  /** A new token, also for a file that has one: returning it must not take the file from another viewer. */
  issue(request: CapabilityRequest): string;
  /** Null when the address stands for nothing. */
  resolve(address: LocalFileAddress): LocalFileCapability | null;
  /** The same, but null for an address that another window was given. */
  inspect(address: LocalFileAddress & { readonly senderId: number }): LocalFileCapability | null;
  /** Whether the token covers this file. */
  validate(
    file: Pick<CapabilityRequest, 'rootPath' | 'relativePath'> & {
      readonly token: string;
      readonly purpose?: LocalFilePurpose;
    },
  ): boolean;
  /** False when the token is not this window's. */
  revoke(token: string, senderId: number): boolean;
  revokeSender(senderId: number): void;
  revokeWorkspaceRoot(senderId: number, rootPath: string): void;
}

interface CapabilityRequest {
  /** The page that asks. */
  readonly senderId: number;
  /** Canonical. */
  readonly rootPath: string;
  /** The file's path as it is on disk. */
  readonly relativePath: string;
  /** "directory" covers the file's folder and all below it. */
  readonly scope: 'exact' | 'directory';
  readonly purpose: LocalFilePurpose;
  /** Served in place of what the file holds by then. */
  readonly snapshot?: ResourceSnapshot;
}

export interface ResourceSnapshot {
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly version: string;
  /** The document is shown to be used: its links and downloads work, and it runs nothing. */
  readonly interactive?: boolean;
}

export interface LocalFileCapability extends Omit<CapabilityRequest, 'snapshot'> {
  readonly snapshot: ResourceSnapshot | null;
}

const MAX_CAPABILITIES_PER_SENDER = 2048;
/** A web page of 4 MB can be shown, and takes more when it is laid out for that. */
export const MAX_SNAPSHOT_BYTES = 8 * 1024 * 1024;
const MAX_SNAPSHOT_BYTES_PER_SENDER = 64 * 1024 * 1024;

export function createLocalFileCapabilityStore(): LocalFileCapabilityStore {
  const capabilities = new Map<string, LocalFileCapability>();
  const tokensBySender = new Map<number, Set<string>>();

  function tokensOf(senderId: number): readonly string[] {
    return [...(tokensBySender.get(senderId) ?? [])];
  }

  function issue({ snapshot, ...request }: CapabilityRequest): string {
    const tokens = tokensBySender.get(request.senderId) ?? new Set();
    if (tokens.size >= MAX_CAPABILITIES_PER_SENDER) {
      throw new Error(
        'Local resource capability limit reached; release unused previews before opening more.',
      );
    }
    if (snapshot) assertSnapshotFits(request.senderId, snapshot.bytes.length);

    const token = randomBytes(32).toString('base64url');
    capabilities.set(token, {
      ...request,
      snapshot: snapshot ? { ...snapshot, bytes: new Uint8Array(snapshot.bytes) } : null,
    });
    tokensBySender.set(request.senderId, tokens.add(token));
    return token;
  }

  function assertSnapshotFits(senderId: number, byteLength: number): void {
    if (byteLength > MAX_SNAPSHOT_BYTES) throw new Error('Invalid versioned resource snapshot.');
    const heldBytes = tokensOf(senderId).reduce(
      (sum, token) => sum + (capabilities.get(token)?.snapshot?.bytes.length ?? 0),
      0,
    );
    if (heldBytes + byteLength > MAX_SNAPSHOT_BYTES_PER_SENDER) {
      throw new Error('Versioned resource snapshot budget exceeded.');
    }
  }

  function resolve({ token, purpose, requestPath }: LocalFileAddress): LocalFileCapability | null {
    const capability = capabilities.get(token);
    if (capability?.purpose !== purpose || !isPathInsideFolder(requestPath)) return null;
    const relativePath = path.posix.join(path.posix.dirname(capability.relativePath), requestPath);
    if (relativePath === capability.relativePath) return capability;
    return capability.scope === 'directory' ? { ...capability, relativePath, snapshot: null } : null;
  }

  const inspect: LocalFileCapabilityStore['inspect'] = ({ senderId, ...address }) => {
    const capability = resolve(address);
    return capability?.senderId === senderId ? capability : null;
  };

  const validate: LocalFileCapabilityStore['validate'] = ({ token, rootPath, relativePath, purpose }) => {
    const capability = capabilities.get(token);
    if (capability?.rootPath !== rootPath) return false;
    const folder = path.posix.dirname(capability.relativePath);
    const requestPath = folder === '.' ? relativePath : path.posix.relative(folder, relativePath);
    return resolve({ token, purpose: purpose ?? 'file-preview', requestPath }) !== null;
  };

  function revoke(token: string, senderId: number): boolean {
    const tokens = tokensBySender.get(senderId);
    if (!tokens?.delete(token)) return false;
    if (tokens.size === 0) tokensBySender.delete(senderId);
    return capabilities.delete(token);
  }

  return Object.freeze({
    issue,
    resolve,
    inspect,
    validate,
    revoke,
    revokeSender(senderId: number) {
      for (const token of tokensOf(senderId)) revoke(token, senderId);
    },
    revokeWorkspaceRoot(senderId: number, rootPath: string) {
      for (const token of tokensOf(senderId)) {
        if (capabilities.get(token)?.rootPath === rootPath) revoke(token, senderId);
      }
    },
  });
}

/** Escapes in an address can hide separators, so the path is judged after they have been decoded. */
function isPathInsideFolder(requestPath: string): boolean {
  return requestPath.split(/[/\\]/).every((segment) => !['', '.', '..'].includes(segment));
}
