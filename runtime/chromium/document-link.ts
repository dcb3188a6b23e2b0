import type { WebSocket } from 'ws';
import type { JoinedPort } from '../joined-ports.ts';
import { createPortCarrier } from '../node/port-carrier.ts';
import type { Frame, Page, Port } from '../port.ts';
import { createMessageReader, toFrames, type SocketMessage } from '../socket-messages.ts';

/** The main process's end of one document's socket, from the moment the browser vouches for the document. */
export interface DocumentLink {
  readonly page: Page;
  readonly frame: Frame;
  /** What was sent before goes first. */
  open(socket: WebSocket): void;
  /** Fails, and sends nothing, when the message holds what cannot leave this process. */
  send(message: SocketMessage, ports?: readonly Port[]): void;
  /** Ends the socket and every port that the document holds. */
  close(): void;
}

/** So much waits only for a page that has stopped to read, and it must not take this process with it. */
const MOST_UNREAD_BYTES = 2 ** 29;

export function createDocumentLink(
  page: Page,
  receive: (message: SocketMessage, link: DocumentLink) => void,
  /** The document's end has gone, with the document or without it. */
  onLost: () => void,
): DocumentLink {
  const unsent: (string | Buffer)[] = [];
  const carrier = createPortCarrier(post);
  let socket: WebSocket | null = null;
  let lastPort = 0;
  let closed = false;

  function post(message: SocketMessage): void {
    if (closed) return;
    const [text, ...bytes] = toFrames(message);
    // The socket writes when it can; the sender may use its bytes for something else by then.
    const frames = [text, ...bytes.map((part) => Buffer.from(part))];
    if (socket === null) {
      unsent.push(...frames);
      return;
    }
    for (const frame of frames) socket.send(frame);
    if (socket.bufferedAmount > MOST_UNREAD_BYTES) {
      console.error(`Page ${page.id} no longer reads what it is sent; its connection ends.`);
      socket.terminate();
    }
  }

  function open(opened: WebSocket): void {
    if (closed) {
      opened.close(); // its document has gone meanwhile
      return;
    }
    const read = createMessageReader((message) => {
      if ('port' in message) carrier.receive(message);
      else receive(message, link);
    });
    socket = opened;
    socket.on('message', (data: Buffer, isBinary) => {
      try {
        read(isBinary ? new Uint8Array(data.buffer, data.byteOffset, data.length) : data.toString());
      } catch (error) {
        console.error(`Page ${page.id} sent what its bridge never sends; its connection ends.`, error);
        opened.removeAllListeners('message').terminate();
      }
    });
    socket.on('close', lose);
    socket.on('error', lose);
    for (const frame of unsent.splice(0)) socket.send(frame);
  }

  function send(message: SocketMessage, ports: readonly Port[] = []): void {
    if (closed) {
      for (const port of ports) port.close();
      return;
    }
    const numbers = ports.map(() => ++lastPort);
    post(numbers.length > 0 ? { ...message, ports: numbers } : message);
    // Every port of the main process is one of two joined ends.
    for (const [index, port] of ports.entries()) carrier.carry(numbers[index]!, port as JoinedPort);
  }

  function lose(): void {
    if (closed) return;
    close();
    onLost();
  }

  function close(): void {
    if (closed) return;
    closed = true;
    socket?.close(); // what the document sent last may still be on its way
    carrier.closeAll();
  }

  const link: DocumentLink = Object.freeze({ page, frame: page.mainFrame, open, send, close });
  return link;
}
