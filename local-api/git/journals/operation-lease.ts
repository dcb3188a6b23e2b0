import { randomUUID } from 'node:crypto';
import { lstat, rm, utimes } from 'node:fs/promises';
import { uptime } from 'node:os';
import path from 'node:path';
import { allowMissing } from '../../files/allow-missing.ts';
import { readRegularFile } from '../../files/regular-file.ts';
import { createFile, replaceFile } from '../../files/replace-file.ts';
import { isAlive } from '../../programs/is-alive.ts';
import { fieldsOf, parseFields } from '#shared/fields.ts';
import { makeOperationFolder } from './operation-folder.ts';
import type { GitRepository } from '../repository-identity.ts';

/** Held by one process at a time, for as long as it lives and wants it. */
export interface OperationLease {
  /** Does nothing for a lease that somebody else has by now. */
  release(): Promise<void>;
}

interface Holder {
  readonly owner_token: string;
  /** Nobody's, for a file that cannot be read. */
  readonly pid: number;
  readonly modified: number;
}

const LEASE_VERSION = 1;
/** After a change of the clock, the file must not look older than the system for long. */
const HEARTBEAT_INTERVAL_MS = 5_000;
/** A file that is still being written cannot be read yet. */
const UNREADABLE_STALE_MS = 30_000;
const MAX_BYTES = 4096;
const TOKEN = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/;

/** Tells the leases of this process from those of an earlier one that had the same id. */
const ownTokens = new Set<string>();

/**
 * One for each kind of operation, and for all worktrees of a repository.
 * Null while somebody else holds it; that also counts for another caller in this process.
 */
export async function acquireRepositoryLease(
  { commonDir }: GitRepository,
  fileName: 'auto-commit.lease.json' | 'cloud-git-operation.lease.json',
): Promise<OperationLease | null> {
  return acquireOperationLease(path.join(await makeOperationFolder(commonDir), fileName));
}

export async function acquireOperationLease(filePath: string): Promise<OperationLease | null> {
  const token = randomUUID();
  ownTokens.add(token); // first: others may see the file before this process goes on
  let isHeld = false;
  try {
    isHeld = await claim(filePath, token);
  } finally {
    if (!isHeld) ownTokens.delete(token);
  }
  if (!isHeld) return null;
  const heartbeat = setInterval(() => {
    const now = new Date();
    utimes(filePath, now, now).catch(() => {}); // the next one tries again
  }, HEARTBEAT_INTERVAL_MS).unref();

  let isReleased = false;
  return Object.freeze({
    async release() {
      if (isReleased) return;
      isReleased = true;
      clearInterval(heartbeat);
      try {
        if ((await readHolder(filePath))?.owner_token === token) await rm(filePath, { force: true });
      } finally {
        ownTokens.delete(token); // last: until then nobody takes the file over
      }
    },
  });
}

/**
 * Whoever creates the file has it. A process that has ended leaves its file, and two others may find that at the same time:
 * so the right to succeed it is a file as well, with the token of the dead one in its name, and is won in the same way.
 */
async function claim(filePath: string, token: string): Promise<boolean> {
  const record = { version: LEASE_VERSION, owner_token: token, pid: process.pid, acquired_at: new Date() };
  const content = Buffer.from(`${JSON.stringify(record)}\n`);
  if (await create(filePath, content)) return true;
  const holder = await readHolder(filePath);
  if (holder === null) return claim(filePath, token); // just released
  if (isLive(holder)) return false;

  const succession = `${filePath}.${holder.owner_token}`;
  if (!(await claim(succession, token))) return false;
  try {
    if ((await readHolder(filePath))?.owner_token !== holder.owner_token) return false; // somebody was faster
    await replaceFile(filePath, content, 0o600);
    return true;
  } finally {
    await rm(succession, { force: true });
  }
}

function create(filePath: string, content: Buffer): Promise<boolean> {
  return createFile(filePath, content).then(
    () => true,
    (error: NodeJS.ErrnoException) => {
      if (error.code === 'EEXIST') return false;
      throw error;
    },
  );
}

async function readHolder(filePath: string): Promise<Holder | null> {
  const status = await lstat(filePath).catch(allowMissing);
  if (status === null) return null;
  if (!status.isFile()) throw new Error('Cloud Git operation lease is unsafe.');
  const text = await readRegularFile(filePath, MAX_BYTES).catch(() => '');
  const { owner_token: token, pid } = fieldsOf(parseFields(text.toString()));
  const modified = status.mtimeMs;
  return typeof token === 'string' && TOKEN.test(token) && Number.isSafeInteger(pid)
    ? { owner_token: token, pid: Number(pid), modified }
    : { owner_token: `damaged-${status.ino}-${modified}`, pid: 0, modified };
}

function isLive({ owner_token: token, pid, modified }: Holder): boolean {
  const now = Date.now();
  if (pid === process.pid) return ownTokens.has(token);
  if (modified < now - uptime() * 1000) return false; // its process ended with the system, whoever has the id now
  return pid > 0 ? isAlive(pid) : now - modified < UNREADABLE_STALE_MS;
}
