import type { BigIntStats } from 'node:fs';
import { lstat, realpath, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { normalizeRelativePath } from '#local-api/files/path-policy.ts';
import { openRegularFile } from '#local-api/files/regular-file.ts';
import { DATABASE_BUDGET, databaseError } from '#shared/previews/databases/database-contract.ts';
import type { DatabaseEngine } from './database-adapter.ts';

/** The file of a session, as it was when the session began. */
export interface DatabaseSource {
  readonly rootPath: string;
  readonly relativePath: string;
  readonly filename: string;
  /** Any change of the file gives another one. */
  readonly stamp: string;
  readonly engine: DatabaseEngine;
}

const MAX_PATH_LENGTH = 4096;
/** Names and endings say nothing: ".db" may be either. */
const SIGNATURES: readonly (readonly [engine: DatabaseEngine, signature: string, at: number])[] = [
  ['sqlite', 'SQLite format 3\0', 0],
  ['duckdb', 'DUCK', 8],
];
/** A file without so many bytes is none of the two. */
const HEADER_BYTES = 100;
/** A program that writes keeps its journal no longer than that, unless it writes a lot. */
const WRITER_MS = 500;
const LOOK_AGAIN_MS = 10;

/** Everything that can be told of the file without its engine. Waits for a program that is writing in it. */
export async function inspectDatabaseSource(
  rootPath: unknown,
  relativePath: unknown,
): Promise<DatabaseSource> {
  if (!isPath(rootPath) || !isPath(relativePath)) throw databaseError('invalid-request');
  const filename = await resolveDatabaseFile(rootPath, relativePath);
  const file = await openRegularFile(filename);
  try {
    const engine = detectEngine(await readStart(file, HEADER_BYTES));
    await waitForWriter(filename, engine);
    const status = await file.stat({ bigint: true });
    if (status.size > DATABASE_BUDGET.maxSourceBytes) throw databaseError('budget-exceeded');
    const source = { rootPath, relativePath, filename, stamp: stampOf(status), engine };
    await verifyDatabaseSource(source);
    return source;
  } finally {
    await file.close();
  }
}

/** Fails when the file is another one by now, or when some of its data lies beside it. */
export async function verifyDatabaseSource(source: DatabaseSource): Promise<void> {
  await assertUnchanged(source);
  if (await hasPendingData(source.filename, source.engine)) {
    await waitForWriter(source.filename, source.engine);
    await assertUnchanged(source);
  }
}

/** Whatever was read since the file was verified is then as old as the file, and whole. */
export async function assertUnchanged({
  rootPath,
  relativePath,
  filename,
  stamp,
}: DatabaseSource): Promise<void> {
  const current = await resolveDatabaseFile(rootPath, relativePath);
  if (current !== filename || stampOf(await lstat(current, { bigint: true })) !== stamp) {
    throw databaseError('stale-input');
  }
}

function detectEngine(start: Buffer): DatabaseEngine {
  const found = SIGNATURES.find(([, signature, at]) => start.indexOf(signature, at, 'latin1') === at);
  if (!found || start.length < HEADER_BYTES) throw databaseError('unrecognized-format');
  return found[0];
}

function isPath(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_PATH_LENGTH;
}

function stampOf({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats): string {
  return [dev, ino, size, mtimeNs, ctimeNs].join(':');
}

/** No link leads there, whether inside the project or out of it. */
async function resolveDatabaseFile(rootPath: string, relativePath: string): Promise<string> {
  const root = await realpath(rootPath);
  const names = normalizeDatabasePath(relativePath).split('/').filter(Boolean);
  if (names.length === 0) throw databaseError('invalid-request');
  let filename = root;
  let isFile = false;
  for (const name of names) {
    filename = path.join(filename, name);
    const status = await lstat(filename);
    if (status.isSymbolicLink()) throw databaseError('permission-denied');
    isFile = status.isFile();
  }
  if (!isFile) throw databaseError('invalid-request');
  if ((await realpath(filename)) !== filename) throw databaseError('stale-input');
  return filename;
}

function normalizeDatabasePath(relativePath: string): string {
  try {
    return normalizeRelativePath(relativePath);
  } catch {
    throw databaseError('permission-denied');
  }
}

async function readStart(file: FileHandle, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0);
  return buffer.subarray(0, bytesRead);
}

async function waitForWriter(filename: string, engine: DatabaseEngine): Promise<void> {
  const end = performance.now() + WRITER_MS;
  while (await hasPendingData(filename, engine)) {
    if (performance.now() > end) throw databaseError('recovery-required');
    await delay(LOOK_AGAIN_MS);
  }
}

/** Whether the file alone is not the whole database: a program is writing in it, or has died while it did. */
async function hasPendingData(filename: string, engine: DatabaseEngine): Promise<boolean> {
  if (engine === 'duckdb') return exists(`${filename}.wal`);
  return (await exists(`${filename}-wal`)) || (await holdsJournal(`${filename}-journal`));
}

async function exists(filename: string): Promise<boolean> {
  return (await lstat(filename).catch(allowMissing)) !== null;
}

/** Some programs leave theirs for good; an empty one, or one that begins with zeros, has nothing to say. */
async function holdsJournal(filename: string): Promise<boolean> {
  const status = await lstat(filename).catch(allowMissing);
  if (!status) return false;
  if (!status.isFile()) return true;
  const file = await openRegularFile(filename).catch(allowMissing);
  if (!file) return false;
  try {
    return (await readStart(file, 8)).some((byte) => byte !== 0);
  } finally {
    await file.close();
  }
}
