import { isAbsolute } from 'node:path';
import { codedError } from '#shared/coded-error.ts';
import { describeError } from '#shared/describe-error.ts';
import { parseFields, type Fields } from '#shared/fields.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import { redactSecretText } from '../agent-events/redaction.ts';
import { createProgramFamily } from '../../programs/program-family.ts';
import { startProgram } from '../../programs/start-program.ts';
import type { AgentExit } from '../runtimes/agent-adapter.ts';
import { createLineReader } from './line-reader.ts';

/*
 * An agent's program, spoken to in lines: one record of JSON each. What the records say is its dialect.
 *
 * A request that was not answered may have been carried out all the same. So it is never sent again, and its program is
 * ended with whatever else is open: asking it once more could repeat a prompt.
 */

export interface AgentDialect {
  /** In messages, such as "Pi RPC". */
  readonly name: string;
  request(id: number, method: string, params: unknown): object;
  /** What the record answers; null for one that is no answer. */
  readAnswer(record: Fields): AgentAnswer | null;
}

export interface AgentAnswer {
  readonly id: unknown;
  readonly value?: unknown;
  readonly error?: { readonly message: string; readonly code?: unknown; readonly data?: unknown };
}

export interface AgentConnectionOptions {
  readonly dialect: AgentDialect;
  readonly executablePath: string;
  readonly args: readonly string[];
  readonly folder: string;
  readonly environment: Readonly<Record<string, string | undefined>>;
  /** Texts that never leave this connection, such as the key that the program was given. */
  readonly sensitiveValues?: readonly string[];
  /** What the program reads from its descriptor 3, and nobody else. */
  readonly privateInput?: string;
  /** How long the program may take to end what it has started. */
  readonly mercyMs?: number;
  /** Whatever the agent says by itself, in its order. */
  onRecord(record: Fields): void;
  onExit(exit: AgentExit): void;
}

interface RequestOptions {
  /** 0 for one that may take as long as it likes. */
  readonly timeoutMs?: number;
}

/** An agent sends whole pictures in a line. */
const MAX_LINE_FROM_AGENT = 64 * 1024 * 1024;
/** A prompt with all the pictures that may go along, in Base64. */
const MAX_LINE_TO_AGENT = 40 * 1024 * 1024;
const MAX_UNSENT = 2 * MAX_LINE_TO_AGENT;
const MAX_DIAGNOSTICS = 64 * 1024;
const MAX_PENDING = 128;
const REQUEST_MS = 20_000;
const MERCY_MS = 2_000;
/** After that its end must show, and that of what it has left running. */
const EXIT_MS = 4_000;

/** Nobody knows whether the agent has done it. */
export class AgentDeliveryUnknownError extends Error {
  override readonly name = 'AgentDeliveryUnknownError';
  readonly deliveryOutcome = 'unknown';
  readonly method: string;

  constructor(method: string, reason: string) {
    super(reason);
    this.method = method;
  }
}

/** The agent has refused. */
export class AgentErrorResponse extends Error {
  override readonly name = 'AgentErrorResponse';
  readonly code: unknown;
  readonly data: unknown;
  /** In the agent's own words. */
  readonly reason: string;

  constructor(method: string, { message, code, data }: NonNullable<AgentAnswer['error']>) {
    const reason = redactSecretText(message);
    super(`${method}: ${reason}`);
    this.reason = reason;
    this.code = code;
    this.data = data;
  }
}

interface PendingRequest {
  readonly method: string;
  readonly timer: NodeJS.Timeout | undefined;
  resolve(value: unknown): void;
  reject(error: Error): void;
}

export type AgentConnection = ReturnType<typeof startAgentConnection>;

export function startAgentConnection(options: AgentConnectionOptions) {
  const { dialect, executablePath, args, folder, environment } = options;
  const { sensitiveValues = [], privateInput, mercyMs = MERCY_MS } = options;
  if (!isAbsolute(executablePath) || !isAbsolute(folder)) {
    throw new TypeError(`${dialect.name} requires an absolute program and folder.`);
  }
  const family = createProgramFamily();
  const program = startProgram(executablePath, args, {
    folder,
    environment: { ...environment, ...family.environment },
    mercyMs,
    privateInput,
  });
  const pending = new Map<string, PendingRequest>();
  let nextId = 1;
  let diagnostics = '';
  let closing: { readonly reason: string; readonly expected: boolean } | null = null;

  const readLines = createLineReader({
    maxBytes: MAX_LINE_FROM_AGENT,
    onLine: receiveLine,
    onOverflow: () => close(`${dialect.name} emitted a line larger than the safety limit.`, false),
  });
  program.stdout.on('data', (chunk: Buffer) => closing ?? readLines(chunk));
  program.stderr.on('data', (chunk: Buffer) => keepDiagnostics(chunk.toString('utf8')));
  const ended = waitForExit();

  function receiveLine(line: string): void {
    if (closing) return; // a listener has ended it
    const text = hideSensitiveValues(line);
    const record = text.startsWith('{') ? parseFields(text) : null;
    if (!record) return keepDiagnostics(`${text}\n`); // a greeting, or a program's own log
    try {
      const answer = dialect.readAnswer(record);
      if (answer) receiveAnswer(answer);
      else options.onRecord(record);
    } catch (error) {
      // It makes no sense, or asks something while its program ends. What comes next is read all the same.
      keepDiagnostics(`${describeError(error)}\n`);
    }
  }

  function receiveAnswer({ id, value, error }: AgentAnswer): void {
    const asked = pending.get(String(id));
    if (!asked) return; // late, or an error that belongs to nothing
    pending.delete(String(id));
    clearTimeout(asked.timer);
    if (error) asked.reject(new AgentErrorResponse(asked.method, error));
    else asked.resolve(value);
  }

  function send(record: object): void {
    if (closing || !program.stdin.writable) throw new Error(`${dialect.name} is not connected.`);
    const line = `${JSON.stringify(record)}\n`;
    if (Buffer.byteLength(line) > MAX_LINE_TO_AGENT) {
      throw new Error(`${dialect.name} request exceeded the safety limit.`);
    }
    program.stdin.write(line);
    if (program.stdin.writableLength > MAX_UNSENT) close(`${dialect.name} does not read its input.`, false);
  }

  async function request(
    method: string,
    params?: unknown,
    { timeoutMs = REQUEST_MS }: RequestOptions = {},
  ): Promise<unknown> {
    if (pending.size >= MAX_PENDING) throw new Error(`Too many pending ${dialect.name} requests.`);
    const id = nextId;
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    send(dialect.request(id, method, params));
    nextId += 1;
    const timer =
      timeoutMs > 0
        ? setTimeout(() => close(`${dialect.name} request timed out: ${method}`, false), timeoutMs).unref()
        : undefined;
    pending.set(String(id), { method, timer, resolve, reject });
    return promise;
  }

  /** Ends the program with all that it has started. Whatever was asked has an unknown end. */
  function close(reason: string, expected = true): void {
    if (closing) return;
    closing = { reason: redactSecretText(hideSensitiveValues(reason)), expected };
    failPending(closing.reason);
    program.stdin.end();
    program.end();
  }

  function failPending(reason: string): void {
    for (const { method, timer, reject } of pending.values()) {
      clearTimeout(timer);
      reject(new AgentDeliveryUnknownError(method, reason));
    }
    pending.clear();
  }

  async function waitForExit(): Promise<AgentExit> {
    const end = await program.ended.catch((error: unknown) => ({ code: null, signal: null, error }));
    const failure = 'error' in end ? redactSecretText(end.error) : null;
    const reason =
      failure ?? `${dialect.name} process exited${end.code === null ? '' : ` with code ${end.code}`}.`;
    const expected = closing?.expected ?? false;
    const exit: AgentExit = {
      error: failure ?? (expected ? null : (closing?.reason ?? null)),
      diagnostics: getDiagnostics(),
      expected,
    };
    closing ??= { reason, expected: false };
    failPending(reason);
    options.onExit(exit);
    await family.end().catch(() => {}); // all the same, the agent has ended
    return exit;
  }

  /** Fails when its end cannot be confirmed. */
  const closed = (): Promise<AgentExit> =>
    waitAtMost(ended, mercyMs + EXIT_MS, 'Native Agent process exit could not be confirmed.');

  function keepDiagnostics(text: string): void {
    diagnostics = (diagnostics + text).slice(-MAX_DIAGNOSTICS);
  }

  function getDiagnostics(): string {
    return redactSecretText(hideSensitiveValues(diagnostics)).trim();
  }

  /** Both as they are and as they stand in JSON. */
  function hideSensitiveValues(text: string): string {
    return sensitiveValues
      .filter((value) => value !== '')
      .flatMap((value) => [JSON.stringify(value).slice(1, -1), value])
      .reduce((hidden, value) => hidden.replaceAll(value, '[redacted]'), text);
  }

  return Object.freeze({
    request,
    send,
    close,
    closed,
    getDiagnostics,
    /** A program that ends can still say something, and hears nothing more. */
    isOpen: () => closing === null && program.stdin.writable,
  });
}

const OTHER_ARGUMENTS = /\bunknown (?:option|command|argument)|^usage:/imu;

/** The first answer of a program that has just been started. Without one it is ended, and tells itself why. */
export async function expectGreeting<Answer>(
  { close, getDiagnostics }: AgentConnection,
  greeting: Promise<Answer>,
): Promise<Answer> {
  try {
    return await greeting;
  } catch (error) {
    close('The program did not start as expected.', false);
    const diagnostics = getDiagnostics();
    const message = [redactSecretText(describeError(error)), diagnostics].filter(Boolean).join(' ');
    if (OTHER_ARGUMENTS.test(diagnostics)) throw codedError('PROTOCOL_UNAVAILABLE', message);
    throw new Error(message, { cause: error });
  }
}
