import { fieldsOf } from '../../fields.ts';

/** Of the messages between window, main process and database host. */
export const DATABASE_PREVIEW_VERSION = 1;

/** The same in every process; nothing that a database or a request holds can change it. */
export const DATABASE_BUDGET = Object.freeze({
  maxSourceBytes: 8 * 1024 ** 3,
  /** Of all windows together. */
  maxSessions: 8,
  /** Of one window. */
  maxSessionsPerOwner: 4,
  maxObjects: 512,
  maxColumns: 128,
  pageRows: 50,
  pageColumns: 24,
  cellCharacters: 256,
  /** Of one answer, as JSON. */
  maxMessageBytes: 1024 ** 2,
  /** Memory of one host process. */
  maxHostRssBytes: 512 * 1024 ** 2,
  queryMs: 10_000,
  openMs: 15_000,
  /** Without a request, a session ends after it. */
  idleMs: 60_000,
  /** The whole life of a session. */
  sessionMs: 300_000,
  /** For a host to end after it was told to. */
  exitMs: 4_000,
});

const FAILURE_CODES = [
  'unrecognized-format',
  'unsupported-version',
  'missing-member',
  'permission-denied',
  'busy',
  /** Some of the data lies in a file beside the database. */
  'recovery-required',
  'corrupt',
  'capability-unavailable',
  'budget-exceeded',
  'timeout',
  'cancelled',
  'session-expired',
  /** The file is no longer the one that was opened. */
  'stale-input',
  'host-failed',
  'exit-unconfirmed',
  'invalid-request',
  'unsupported-object',
] as const;

export type DatabaseFailureCode = (typeof FAILURE_CODES)[number];

/** All that another process learns of a failure: no path, no statement, no value of the database. */
export interface DatabaseFailure {
  readonly code: DatabaseFailureCode;
}

export class DatabasePreviewError extends Error {
  override name = 'DatabasePreviewError';
  readonly code: DatabaseFailureCode;

  constructor(code: DatabaseFailureCode, message: string = code) {
    super(message);
    this.code = code;
  }
}

export function databaseError(code: DatabaseFailureCode): DatabasePreviewError {
  return new DatabasePreviewError(code);
}

/** What the first bytes of a file tell. */
export type DatabaseFormat =
  | { readonly engine: 'sqlite'; readonly journalMode: 'wal' | 'rollback' }
  | { readonly engine: 'duckdb'; readonly storageVersion: string };

/** As many bytes decide what a file is. */
export const DATABASE_HEADER_BYTES = 100;
const SQLITE_SIGNATURE = 'SQLite format 3\0';
const SQLITE_WRITE_VERSION_AT = 18;
const SQLITE_READ_VERSION_AT = 19;
const SQLITE_WAL_VERSION = 2;
const DUCKDB_SIGNATURE = 'DUCK';
const DUCKDB_SIGNATURE_AT = 8;
const DUCKDB_VERSION_AT = 12;

/** Names and endings say nothing: ".db" may be either. */
export function detectDatabase(bytes: Uint8Array): DatabaseFormat {
  const isAt = (signature: string, start: number): boolean =>
    String.fromCharCode(...bytes.subarray(start, start + signature.length)) === signature;
  if (bytes.length >= DATABASE_HEADER_BYTES && isAt(SQLITE_SIGNATURE, 0)) {
    const versions = [bytes[SQLITE_WRITE_VERSION_AT], bytes[SQLITE_READ_VERSION_AT]];
    return { engine: 'sqlite', journalMode: versions.includes(SQLITE_WAL_VERSION) ? 'wal' : 'rollback' };
  }
  if (bytes.length >= DUCKDB_VERSION_AT + 8 && isAt(DUCKDB_SIGNATURE, DUCKDB_SIGNATURE_AT)) {
    const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    return { engine: 'duckdb', storageVersion: String(view.getBigUint64(DUCKDB_VERSION_AT, true)) };
  }
  throw databaseError('unrecognized-format');
}

/** `fallback` for what is not there at all; fails for anything but a whole number from 0 to `max`. */
export function boundedInteger(value: unknown, max: number, fallback = 0): number {
  if (value === undefined) return fallback;
  if (Number.isSafeInteger(value) && (value as number) >= 0 && (value as number) <= max)
    return value as number;
  throw databaseError('invalid-request');
}

/** The only way in which a name from a database gets into a statement. */
export function quoteIdentifier(value: string): string {
  return `"${value.replaceAll('"', '""')}"`;
}

/** What the engines say, in the order in which it is looked for. */
const ENGINE_MESSAGES: readonly (readonly [RegExp, DatabaseFailureCode])[] = [
  [/locked|lock on file|sqlite_busy/i, 'busy'],
  [/version|serialization|storage format|encrypted/i, 'unsupported-version'],
  [/malformed|corrupt|file is not a database/i, 'corrupt'],
  [/permission|not authorized|access denied/i, 'permission-denied'],
  [/memory|too big|too large|heap limit/i, 'budget-exceeded'],
];

/**
 * Any failure as others may learn of it. Engines quote the path of the file, whose words say nothing about the failure:
 * whoever knows it passes it on.
 */
export function publicDatabaseFailure(error: unknown, filename?: string): DatabaseFailure {
  const { code, message } = fieldsOf(error);
  const known = FAILURE_CODES.find((each) => each === code);
  if (known) return { code: known };
  if (code === 'EACCES' || code === 'EPERM' || code === 'ELOOP') return { code: 'permission-denied' };
  if (code === 'ENOENT') return { code: 'missing-member' };
  const said = typeof message === 'string' ? message.replaceAll(filename || '\0', '') : '';
  return { code: ENGINE_MESSAGES.find(([words]) => words.test(said))?.[1] ?? 'host-failed' };
}
