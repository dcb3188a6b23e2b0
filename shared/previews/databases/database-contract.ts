import { codedError, type CodedError } from '../../coded-error.ts';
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

/** Its message is the code, too: nothing else is told. */
export function databaseError(code: DatabaseFailureCode): CodedError {
  return codedError(code, code);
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
