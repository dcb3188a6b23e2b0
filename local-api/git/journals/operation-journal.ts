import { rename, rm } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { createPublishError, type CloudPublishError } from '#shared/cloud/publish-error.ts';
import { codeOf } from '#shared/coded-error.ts';
import { allowMissing } from '../../files/allow-missing.ts';
import { readRegularFile } from '../../files/regular-file.ts';
import { createFile, replaceFile } from '../../files/replace-file.ts';
import { makeOperationFolder, operationFolder } from './operation-folder.ts';
import { acquireOperationLease } from './operation-lease.ts';
import type { GitRepository } from '../repository-identity.ts';

/**
 * Remembers the one operation of several steps that is under way in a checkout, so that whoever comes after a crash can
 * finish it. Each kind of operation has a journal of its own.
 */
export interface GitOperationJournal<Entry> {
  /** Null when no operation is under way. Fails when nobody can tell. */
  read(repository: GitRepository): Promise<Entry | null>;
  /** Is on the disk before it completes. Fails when another operation is under way. */
  create(repository: GitRepository, entry: Entry): Promise<void>;
  clear(repository: GitRepository): Promise<void>;
}

/** An operation with steps that others may go on with. */
export interface SteppedEntry {
  readonly operation_id: string;
  /** Counts the changes, from zero. */
  readonly revision: number;
  readonly updated_at: string;
}

/** Whoever changes it says from which entry: another process may have gone on meanwhile. */
export interface SteppedJournal<Entry extends SteppedEntry> extends Pick<
  GitOperationJournal<Entry>,
  'read' | 'create'
> {
  /** For a user who begins anew: a damaged entry, with which nobody can go on, makes room and stays beside it. */
  readOrSetAside(repository: GitRepository): Promise<Entry | null>;
  /** Answers the new entry. */
  update(repository: GitRepository, held: Entry, change: Partial<Entry>): Promise<Entry>;
  clear(repository: GitRepository, held: Entry): Promise<void>;
}

const MAX_BYTES = 128 * 1024;
const LOCK_PATIENCE_MS = 5_000;
const LOCK_RETRY_MS = 20;

/** `parse` fails for what is no entry. */
export function createGitOperationJournal<Entry>(
  fileName: string,
  parse: (value: unknown) => Entry,
): GitOperationJournal<Entry> {
  const pathOf = ({ gitDir }: GitRepository) => path.join(operationFolder(gitDir), fileName);
  return Object.freeze({
    async read(repository: GitRepository) {
      const bytes = await readRegularFile(pathOf(repository), MAX_BYTES).catch(allowMissing);
      return bytes && parse(parseJson(bytes.toString()));
    },
    async create(repository: GitRepository, entry: Entry) {
      await makeOperationFolder(repository.gitDir);
      await createFile(pathOf(repository), describe(entry), 0o600).catch((error: NodeJS.ErrnoException) => {
        throw error.code === 'EEXIST'
          ? mismatch('A Cloud Git operation is already pending for this worktree.')
          : error;
      });
    },
    clear: (repository: GitRepository) => rm(pathOf(repository), { force: true }),
  });
}

export function createSteppedJournal<Entry extends SteppedEntry>(
  fileName: string,
  parse: (value: unknown) => Entry,
  /** Whether an operation may get from one entry to the other. */
  canFollow: (stored: Entry, next: Entry) => boolean,
): SteppedJournal<Entry> {
  const journal = createGitOperationJournal(fileName, parse);

  /** Runs a change of what the caller holds, if that is still what is stored. */
  async function change<Result>(
    repository: GitRepository,
    held: Entry,
    run: (filePath: string) => Promise<Result>,
  ): Promise<Result> {
    const filePath = path.join(await makeOperationFolder(repository.gitDir), fileName);
    const release = await lock(`${filePath}.lock`);
    try {
      const stored = await journal.read(repository);
      if (!stored) throw mismatch('Pending Cloud Git operation disappeared.');
      if (stored.operation_id !== held.operation_id || stored.revision !== held.revision) {
        throw mismatch('Pending Cloud Git operation changed in another Desktop process.');
      }
      return await run(filePath);
    } finally {
      await release();
    }
  }

  return Object.freeze({
    read: journal.read,
    create: journal.create,
    async readOrSetAside(repository: GitRepository) {
      try {
        return await journal.read(repository);
      } catch (error) {
        if (codeOf(error) !== 'JOURNAL_CORRUPT') throw error;
        const filePath = path.join(operationFolder(repository.gitDir), fileName);
        await rename(filePath, `${filePath}.damaged`);
        return null;
      }
    },
    update(repository: GitRepository, held: Entry, changes: Partial<Entry>) {
      const { operation_id, revision } = held;
      const updated_at = new Date().toISOString();
      const next = parse({ ...held, ...changes, operation_id, revision: revision + 1, updated_at });
      return change(repository, held, async (filePath) => {
        if (!canFollow(held, next)) throw mismatch('Cloud Git operation journal update is not monotonic.');
        await replaceFile(filePath, describe(next), 0o600);
        return next;
      });
    },
    async clear(repository: GitRepository, held: Entry) {
      if (await journal.read(repository)) await change(repository, held, (filePath) => rm(filePath));
    },
  });
}

async function lock(filePath: string): Promise<() => Promise<void>> {
  for (const start = Date.now(); Date.now() - start < LOCK_PATIENCE_MS; await delay(LOCK_RETRY_MS)) {
    const lease = await acquireOperationLease(filePath);
    if (lease) return lease.release;
  }
  throw createPublishError('JOURNAL_IO_FAILED', 'Cloud Git operation journal is busy.', true);
}

function describe(entry: unknown): Buffer {
  return Buffer.from(`${JSON.stringify(entry, null, 2)}\n`);
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw createPublishError('JOURNAL_CORRUPT', 'Cloud Git operation journal is corrupt.', false, error);
  }
}

function mismatch(message: string): CloudPublishError {
  return createPublishError('IDENTITY_MISMATCH', message);
}
