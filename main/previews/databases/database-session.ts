import { randomUUID } from 'node:crypto';
import type { HostProcess, Wire } from '#runtime/port.ts';
import { fieldsOf } from '#shared/fields.ts';
import {
  DATABASE_BUDGET,
  DATABASE_PREVIEW_VERSION,
  databaseError,
  publicDatabaseFailure,
  type DatabaseFailureCode,
} from '#shared/previews/databases/database-contract.ts';
import type { DatabaseHostMessage } from '#shared/previews/databases/database-records.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';

export interface DatabaseHosts {
  spawnHost(): HostProcess;
  /** Memory that the process takes now; 0 when that is not known. */
  getMemoryBytes(host: HostProcess): number;
}

/** One open database: its host process, and the one question that the host is asked at a time. */
export interface DatabaseSession {
  /** Set once it ends; nothing can be asked any more. */
  readonly isClosing: boolean;
  /** Completes when there is no host process, or none any more. */
  readonly gone: Promise<void>;
  start(): void;
  /** The answer, with the time at which the session ends if nobody asks again. */
  ask<Answer>(question: Question, timeoutMs: number): Promise<Answer & { readonly expiresAt: number }>;
  assertOpen(): void;
  /** Ends it as if its time were up; the window opens the file again when it needs more. */
  expire(): void;
  /** Fails when the end of the host can't be confirmed; the next call tries again. */
  close(): Promise<void>;
}

type Question = Omit<DatabaseHostMessage, 'id' | 'version'>;

/** One that reads endlessly does not hear that it is to end. */
const KILL_MS = 100;
const MEMORY_WATCH_MS = 500;

/**
 *     made ──start──> asked, idle, asked, … ──close, failure or the time is up──> closing ──host has exited──> gone
 */
export function createDatabaseSession({ spawnHost, getMemoryBytes }: DatabaseHosts): DatabaseSession {
  const { exitMs, idleMs, maxHostRssBytes, maxMessageBytes, sessionMs } = DATABASE_BUDGET;
  const deadline = Date.now() + sessionMs;
  const gone = Promise.withResolvers<void>();
  let host: HostProcess | null = null;
  let end: DatabaseFailureCode | null = null;
  let stopping: Promise<void> | null = null;
  let asked: { readonly id: string; readonly answer: PromiseWithResolvers<unknown> } | null = null;
  let idleTimer: NodeJS.Timeout | undefined;
  let memoryWatch: NodeJS.Timeout | undefined;
  const lifeTimer = setTimeout(() => finish('session-expired'), sessionMs);

  function start(): void {
    assertOpen();
    const started = spawnHost();
    host = started;
    started.on('message', ({ data }) => receive(data));
    started.on('failed', () => fail('host-failed'));
    started.on('exited', () => {
      fail('host-failed');
      gone.resolve();
    });
    memoryWatch = setInterval(() => {
      if (getMemoryBytes(started) > maxHostRssBytes) fail('budget-exceeded');
    }, MEMORY_WATCH_MS);
  }

  function receive(data: unknown): void {
    const { id, result, error } = fieldsOf(data);
    if (!asked || id !== asked.id) return; // nobody waits for it any more
    if (error !== undefined) asked.answer.reject(databaseError(publicDatabaseFailure(error).code));
    else if (Buffer.byteLength(JSON.stringify(result) ?? '') > maxMessageBytes) fail('budget-exceeded');
    else asked.answer.resolve(result);
  }

  async function ask<Answer>(question: Question, timeoutMs: number) {
    assertOpen();
    if (asked || !host) throw databaseError('busy');
    clearTimeout(idleTimer);
    const timer = setTimeout(() => fail('timeout'), timeoutMs);
    const id = randomUUID();
    const answer = Promise.withResolvers<unknown>();
    asked = { id, answer };
    try {
      post(host, { ...question, id });
      const given = (await answer.promise) as Answer;
      idleTimer = setTimeout(() => finish('session-expired'), idleMs);
      return { ...given, expiresAt: Math.min(deadline, Date.now() + idleMs) };
    } finally {
      clearTimeout(timer);
      asked = null;
    }
  }

  function assertOpen(): void {
    if (end) throw databaseError(end);
  }

  /** Tells whoever waits for an answer, and ends the session. */
  function fail(code: DatabaseFailureCode): void {
    asked?.answer.reject(databaseError(code));
    finish('cancelled');
  }

  function finish(reason: 'cancelled' | 'session-expired'): void {
    end ??= reason;
    close().catch((error: unknown) => console.error('A database host has not ended:', error));
  }

  function close(): Promise<void> {
    end ??= 'cancelled';
    asked?.answer.reject(databaseError(end));
    clearTimeout(idleTimer);
    clearTimeout(lifeTimer);
    clearInterval(memoryWatch);
    stopping ??= stopHost().finally(() => (stopping = null));
    return stopping;
  }

  async function stopHost(): Promise<void> {
    if (!host) {
      gone.resolve();
      return;
    }
    const { kill } = host;
    post(host, { method: 'close', id: randomUUID() });
    const killTimer = setTimeout(kill, KILL_MS);
    const message = 'The database host has not exited.';
    await waitAtMost(gone.promise, exitMs, message, 'exit-unconfirmed').finally(() =>
      clearTimeout(killTimer),
    );
  }

  return Object.freeze({
    get isClosing() {
      return end !== null;
    },
    gone: gone.promise,
    start,
    ask,
    assertOpen,
    expire: () => finish('session-expired'),
    close,
  });
}

function post(host: HostProcess, message: Omit<DatabaseHostMessage, 'version'>): void {
  host.post({ version: DATABASE_PREVIEW_VERSION, ...message } as unknown as Wire);
}
