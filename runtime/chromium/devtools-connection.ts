import type { Readable, Writable } from 'node:stream';
// The package does not list this file among what it exports.
import type { Protocol } from '../../node_modules/playwright-core/types/protocol.d.ts';
import { createEventSource, type EventSource } from '../event-source.ts';
import type { Source } from '../port.ts';

export type { Protocol };
type Calls = Protocol.CommandParameters;
type Answers = Protocol.CommandReturnValues;
type SessionEvents = Protocol.Events & { closed: void };

/** The conversation with one target: the browser itself, a page, a frame of another site, a worker. */
export interface DevToolsSession extends Source<SessionEvents> {
  readonly id: string;
  readonly connection: DevToolsConnection;
  readonly closed: boolean;
  /** Fails with the browser's own message, and at once when the target or the browser is gone. */
  send<Method extends keyof Calls>(method: Method, parameters?: Calls[Method]): Promise<Answers[Method]>;
}

export interface DevToolsConnection {
  readonly browser: DevToolsSession;
  /** The session of a target that the browser reports as attached. */
  session(id: string): DevToolsSession;
}

interface Message {
  id?: number;
  sessionId?: string;
  method?: keyof Protocol.Events;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}
interface OpenCall {
  method: string;
  sessionId: string;
  resolve(answer: unknown): void;
  reject(error: Error): void;
}

const BROWSER = '';

/** Speaks the browser's debugging protocol over its pipe: JSON texts, each ended by a zero byte. */
export function createDevToolsConnection(toBrowser: Writable, fromBrowser: Readable): DevToolsConnection {
  const sessions = new Map<
    string,
    { session: DevToolsSession; events: EventSource<SessionEvents>; end(): void }
  >();
  const openCalls = new Map<number, OpenCall>();
  let lastCall = 0;
  let ended = false;
  let unfinished: Buffer[] = [];

  function createSession(id: string) {
    const events = createEventSource<SessionEvents>();
    let closed = ended;
    const session: DevToolsSession = Object.freeze({
      id,
      get connection() {
        return connection;
      },
      get closed() {
        return closed;
      },
      on: events.on,
      send<Method extends keyof Calls>(method: Method, params?: Calls[Method]): Promise<Answers[Method]> {
        if (closed) return Promise.reject(new Error(`${method}: the target is gone.`));
        const call = ++lastCall;
        const message = { id: call, method, params, ...(id === BROWSER ? {} : { sessionId: id }) };
        return new Promise((resolve, reject) => {
          openCalls.set(call, { method, sessionId: id, resolve, reject });
          toBrowser.write(`${JSON.stringify(message)}\0`);
        });
      },
    });
    function end(): void {
      if (closed) return;
      closed = true;
      sessions.delete(id);
      for (const [call, { method, sessionId, reject }] of openCalls) {
        if (sessionId !== id) continue;
        openCalls.delete(call);
        reject(new Error(`${method}: the target is gone.`));
      }
      events.emit('closed', undefined);
    }
    const entry = { session, events, end };
    sessions.set(id, entry);
    return entry;
  }

  function receive(text: string): void {
    const message: Message = JSON.parse(text);
    if (message.id !== undefined) {
      const call = openCalls.get(message.id);
      openCalls.delete(message.id);
      if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`));
      else call?.resolve(message.result);
    } else if (message.method !== undefined) {
      const { events } = sessions.get(message.sessionId ?? BROWSER) ?? {};
      events?.emit(message.method, message.params as never);
      if (message.method === 'Target.detachedFromTarget') {
        sessions.get((message.params as Protocol.Target.detachedFromTargetPayload).sessionId)?.end();
      }
    }
  }

  fromBrowser.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      receive(Buffer.concat([...unfinished, chunk.subarray(start, end)]).toString());
      unfinished = [];
      start = end + 1;
    }
    if (start < chunk.length) unfinished.push(chunk.subarray(start));
  });
  const endAll = () => {
    ended = true;
    for (const { end } of sessions.values()) end(); // the browser's own session is the first
  };
  fromBrowser.on('close', endAll);
  // The end of the pipe is the browser's end; the process reports why.
  fromBrowser.on('error', endAll);
  toBrowser.on('error', endAll);

  const connection: DevToolsConnection = Object.freeze({
    browser: createSession(BROWSER).session,
    session: (id: string) => (sessions.get(id) ?? createSession(id)).session,
  });
  return connection;
}

/** The value of an expression, awaited; fails with what the script throws. */
export async function evaluate<Value>(
  session: DevToolsSession,
  expression: string,
  contextId?: number,
): Promise<Value> {
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
    ...(contextId === undefined ? {} : { contextId }),
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value as Value;
}
