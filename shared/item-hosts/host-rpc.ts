import { codedError, codeOf, type Failure } from '../coded-error.ts';
import { describeError } from '../describe-error.ts';

/*
 * How the main process, a host process and a page ask each other over a message port:
 *
 *     call ── request {id, method, args} ──> handle
 *          <── result {id, value | error} ──
 *
 * Both ends are bound to one `generation`. What belongs to an earlier host or connection is dropped unread, and no
 * request is ever sent twice: whoever needs to know how an unanswered one has ended reads the state again.
 */

export interface HostRpc {
  /** Answers what the other side's `handle` did. Fails with a `CodedError`. */
  call(
    method: string,
    args?: readonly unknown[],
    options?: { readonly timeoutMs?: number },
  ): Promise<unknown>;
  /** Takes a message of the port. Fails only for one without a JSON form, which no honest side sends. */
  receive(message: unknown): Promise<void>;
  /** Fails every call that still waits. */
  close(error?: Error): void;
  diagnostics(): HostRpcDiagnostics;
}

export interface HostRpcOptions {
  readonly generation: string;
  readonly send: (message: HostRpcMessage) => void;
  readonly handle?: (method: string, args: readonly unknown[]) => unknown;
  readonly timeoutMs?: number;
  /** Calls of this side that wait, and requests of the other side in work: so many of each. */
  readonly maxPending?: number;
  /** Sizes are those of the JSON text. */
  readonly maxMessageBytes?: number;
  readonly maxPendingBytes?: number;
}

export type HostRpcMessage = {
  readonly version: 1;
  readonly generation: string;
  readonly id: number;
} & (HostRequest | HostResult);

interface HostRequest {
  readonly type: 'request';
  readonly method: string;
  readonly args: readonly unknown[];
}
type HostResult =
  | { readonly type: 'result'; readonly value: unknown }
  | { readonly type: 'result'; readonly error: Required<Failure> };

interface HostRpcDiagnostics {
  readonly pending: number;
  readonly pendingBytes: number;
  readonly incoming: number;
  readonly incomingBytes: number;
  readonly closed: boolean;
}

interface PendingCall {
  readonly bytes: number;
  readonly settle: (outcome: { readonly value: unknown } | { readonly error: Error }) => void;
}

const MIB = 1024 * 1024;
const MAX_ERROR_LENGTH = 2_000;

export function createHostRpc({
  generation,
  send,
  handle = () => {
    throw codedError('HOST_METHOD', 'Unknown host method.');
  },
  timeoutMs = 15_000,
  maxPending = 32,
  maxMessageBytes = 16 * MIB,
  maxPendingBytes = 32 * MIB,
}: HostRpcOptions): HostRpc {
  const pending = new Map<number, PendingCall>();
  let pendingBytes = 0;
  let lastId = 0;
  let incoming = 0;
  let incomingBytes = 0;
  let lastIncomingId = 0;
  let closed = false;

  const envelope = (id: number, content: HostRequest | HostResult): HostRpcMessage => ({
    version: 1,
    generation,
    id,
    ...content,
  });
  const isFull = (count: number, waitingBytes: number, bytes: number) =>
    count >= maxPending || bytes > maxMessageBytes || waitingBytes + bytes > maxPendingBytes;

  async function call(
    method: string,
    args: readonly unknown[] = [],
    options: { readonly timeoutMs?: number } = {},
  ): Promise<unknown> {
    if (closed) throw closedError();
    lastId += 1;
    const id = lastId;
    const message = envelope(id, { type: 'request', method, args });
    const bytes = measureRequest(message);
    if (isFull(pending.size, pendingBytes, bytes)) throw capacityError();

    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        fail(
          id,
          codedError('HOST_DELIVERY_UNKNOWN', 'Host response timed out; command delivery is unknown.'),
        );
      }, options.timeoutMs ?? timeoutMs);
      letProcessEnd(timer);
      pendingBytes += bytes;
      pending.set(id, {
        bytes,
        settle(outcome) {
          clearTimeout(timer);
          if ('error' in outcome) reject(outcome.error);
          else resolve(outcome.value);
        },
      });
      try {
        send(message);
      } catch (error) {
        fail(id, error as Error);
      }
    });
  }

  function settle(id: number, outcome: { readonly value: unknown } | { readonly error: Error }): void {
    const waiting = pending.get(id);
    if (!waiting) return;
    pending.delete(id);
    pendingBytes -= waiting.bytes;
    waiting.settle(outcome);
  }
  const fail = (id: number, error: Error): void => settle(id, { error });

  async function receive(value: unknown): Promise<void> {
    const message = value as Partial<HostRpcMessage> | null | undefined;
    const isOurs = !closed && message?.version === 1 && message.generation === generation;
    if (!isOurs || !Number.isSafeInteger(message.id) || message.id! < 1) return;
    if (message.type === 'result') takeResult(message as HostRpcMessage & HostResult);
    else if (
      message.type === 'request' &&
      typeof message.method === 'string' &&
      Array.isArray(message.args)
    ) {
      await takeRequest(message as HostRpcMessage & HostRequest);
    }
  }

  function takeResult(message: HostRpcMessage & HostResult): void {
    if (!pending.has(message.id)) return;
    if (measure(message) > maxMessageBytes) {
      fail(message.id, codedError('HOST_MESSAGE_BUDGET', 'Host response exceeds its byte budget.'));
    } else if ('error' in message) {
      fail(message.id, codedError(message.error.code, message.error.message));
    } else {
      settle(message.id, { value: message.value });
    }
  }

  async function takeRequest(message: HostRpcMessage & HostRequest): Promise<void> {
    const { id, method, args } = message;
    if (id <= lastIncomingId) return; // it has been taken before
    const bytes = measure(message);
    lastIncomingId = id;
    if (isFull(incoming, incomingBytes, bytes)) {
      answer(id, { type: 'result', error: describeFailure(capacityError()) });
      return;
    }
    incoming += 1;
    incomingBytes += bytes;
    try {
      answer(id, { type: 'result', value: await handle(method, args) });
    } catch (error) {
      try {
        answer(id, { type: 'result', error: describeFailure(error) });
      } catch {
        // Nothing can be sent; the other side stops waiting by itself.
      }
    } finally {
      incoming -= 1;
      incomingBytes -= bytes;
    }
  }

  function answer(id: number, result: HostResult): void {
    if (closed) return;
    const message = envelope(id, result);
    if (measure(message) > maxMessageBytes) {
      throw codedError('HOST_MESSAGE_BUDGET', 'Host message exceeds its byte budget.');
    }
    send(message);
  }

  function close(error: Error = closedError()): void {
    if (closed) return;
    closed = true;
    for (const id of pending.keys()) fail(id, error);
  }

  return Object.freeze({
    call,
    receive,
    close,
    diagnostics: () => ({ pending: pending.size, pendingBytes, incoming, incomingBytes, closed }),
  });
}

function measure(message: HostRpcMessage): number {
  return new TextEncoder().encode(JSON.stringify(message)).length;
}

function measureRequest(message: HostRpcMessage): number {
  try {
    return measure(message);
  } catch {
    throw codedError('HOST_PAYLOAD', 'Host payload is not serializable.');
  }
}

function describeFailure(error: unknown): Required<Failure> {
  return { code: codeOf(error) ?? 'HOST_FAILED', message: describeError(error).slice(0, MAX_ERROR_LENGTH) };
}

const closedError = () => codedError('HOST_CLOSED', 'The instance host has closed.');
const capacityError = () => codedError('HOST_BUSY', 'The instance control channel is at capacity.');

/** In a page a timer is a number, and a page does not wait for its timers. */
function letProcessEnd(timer: unknown): void {
  (timer as { unref?: () => void }).unref?.();
}
