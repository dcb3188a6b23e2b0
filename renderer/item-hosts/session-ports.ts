/*
 * Pairs ports that arrive as window messages with the callers that ask for them, by a key of
 * connection and host generation. A port without a caller is parked in one map, a caller without a
 * port waits in the other, and either waits ten seconds at most.
 */
import { SESSION_PORT_MESSAGE, type SessionConnection } from '#shared/item-hosts/session-connection.ts';

/*
 * The ports over which tabs talk with the processes of their terminals and agents. A port and the answer that names it
 * come on different ways, so either can be first.
 */

const WAIT_MS = 10_000;
const MAX_UNCLAIMED = 64;

interface Unclaimed {
  readonly port: MessagePort;
  readonly timer: ReturnType<typeof setTimeout>;
}

const unclaimed = new Map<string, Unclaimed>();
const waiting = new Map<string, (port: MessagePort) => void>();

globalThis.addEventListener?.('message', ({ source, data, ports }: MessageEvent) => {
  const message = data as { readonly type?: unknown; readonly binding?: Partial<SessionConnection> } | null;
  const [port] = ports;
  // Messages of other windows or kinds are left alone, and their ports are not closed.
  if (source !== window || message?.type !== SESSION_PORT_MESSAGE || !port || ports.length !== 1) return;
  const { connection, hostGeneration } = message.binding ?? {};
  if (typeof connection !== 'string' || typeof hostGeneration !== 'string') {
    port.close();
    return;
  }
  const key = keyOf({ connection, hostGeneration });
  const receive = waiting.get(key);
  if (receive) receive(port);
  else if (unclaimed.has(key) || unclaimed.size >= MAX_UNCLAIMED) port.close();
  else {
    const timer = setTimeout(() => {
      unclaimed.delete(key);
      port.close();
    }, WAIT_MS);
    unclaimed.set(key, { port, timer });
  }
});

/** The port of this connection. */
export async function waitForSessionPort(connection: SessionConnection): Promise<MessagePort> {
  const key = keyOf(connection);
  const early = unclaimed.get(key);
  if (early) {
    // Otherwise the timer would close the port while its new owner uses it.
    clearTimeout(early.timer);
    unclaimed.delete(key);
    return early.port;
  }
  // A second caller would replace the resolver of the first, which could then only time out.
  if (waiting.has(key)) throw new Error('Session connection is already being received.');
  const { promise, resolve, reject } = Promise.withResolvers<MessagePort>();
  const timer = setTimeout(() => reject(new Error('Session connection timed out.')), WAIT_MS);
  waiting.set(key, resolve);
  try {
    return await promise;
  } finally {
    clearTimeout(timer);
    // Also after a timeout, so that the same connection can be asked for again.
    waiting.delete(key);
  }
}

function keyOf({ connection, hostGeneration }: SessionConnection): string {
  return `${connection}:${hostGeneration}`;
}
