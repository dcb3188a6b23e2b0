/*
 * Carries requests, one-way messages and ports between a page and the main process over one
 * WebSocket. What goes out passes `post`, which holds it back until the connection is open; what
 * comes in is put together by the message reader and sorted by `receive`. Requests wait in `calls`
 * under their number until an answer, a failure or the end of the connection settles them.
 */
import { createEventSource } from '../../event-source.ts';
import { joinFailure } from '../../failure-parts.ts';
import type { BridgeKit, Off, Wire } from '../../port.ts';
import { createMessageReader, toFrames, type SocketMessage } from '../../socket-messages.ts';
import { createPagePorts } from './page-ports.ts';

export type DocumentSocket = Pick<BridgeKit, 'request' | 'send' | 'on'>;

interface Call {
  resolve(value: Wire): void;
  reject(error: Error): void;
}

/** The document's own connection to the main process, which admits it by its ticket. */
export function openDocumentSocket(ticket: string): DocumentSocket {
  const socket = new WebSocket(`ws://${location.host}/${ticket}`);
  const calls = new Map<number, Call>();
  const messages = createEventSource<Record<string, { payload: Wire; ports: readonly MessagePort[] }>>();
  // `post` may be kept here but not called yet, since `unsent` is set only on the next line.
  const ports = createPagePorts(post);
  // A WebSocket throws when something is sent while it is connecting, so early messages wait here
  // and leave in their order.
  const unsent: SocketMessage[] = [];
  let lastCall = 0;

  socket.binaryType = 'arraybuffer';
  socket.addEventListener('open', () => unsent.splice(0).forEach(write));
  // This also comes when the connection could never be opened, so requests still waiting in
  // `unsent` are rejected too.
  socket.addEventListener('close', () => {
    for (const { reject } of calls.values()) reject(disconnected());
    calls.clear();
    ports.closeAll();
  });
  const read = createMessageReader(receive);
  socket.addEventListener('message', ({ data }: MessageEvent<string | ArrayBuffer>) => {
    read(typeof data === 'string' ? data : new Uint8Array(data));
  });

  function post(message: SocketMessage): void {
    if (socket.readyState === WebSocket.CONNECTING) unsent.push(message);
    else write(message);
  }
  function write(message: SocketMessage): void {
    for (const frame of toFrames(message)) socket.send(frame);
  }

  function receive(message: SocketMessage): void {
    if ('port' in message) {
      ports.receive(message);
    } else if ('answer' in message) {
      takeCall(message.answer)?.resolve(message.payload);
    } else if ('failure' in message) {
      takeCall(message.failure)?.reject(joinFailure(message));
    } else if (!('request' in message)) {
      messages.emit(message.channel, {
        payload: message.payload,
        ports: (message.ports ?? []).map(ports.open),
      });
    }
  }
  // Removes the call as it is taken, so a second answer with the same number finds nothing and is
  // ignored.
  function takeCall(number: number): Call | undefined {
    const call = calls.get(number);
    calls.delete(number);
    return call;
  }

  async function request(channel: string, payload?: Wire): Promise<Wire> {
    // Covers closing and closed. The close event settles only the calls it finds, so one added
    // afterwards would wait forever.
    if (socket.readyState > WebSocket.OPEN) throw disconnected();
    const number = ++lastCall;
    post({ request: number, channel, payload });
    // Entering the call after posting is early enough: an answer arrives as an event, which cannot
    // run before this code has finished.
    return new Promise((resolve, reject) => calls.set(number, { resolve, reject }));
  }

  return Object.freeze({
    request,
    send: (channel: string, payload?: Wire) => post({ channel, payload }),
    on(channel: string, listener: (payload: Wire, ports: readonly MessagePort[]) => void): Off {
      return messages.on(channel, (message) => listener(message.payload, message.ports));
    },
  });
}

function disconnected(): Error {
  return new Error('The page has lost its connection to the application.');
}
