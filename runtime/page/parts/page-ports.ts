import type { Wire } from '../../port.ts';
import type { PortMessage } from '../../socket-messages.ts';

/** Messages of one port on their way at a time. The others wait here, in the process that sent them. */
const MOST_ON_THE_WAY = 16;

/** The page's ends of ports that it was sent: real message ports, relayed over the document's socket. */
export function createPagePorts(send: (message: PortMessage) => void) {
  const relays = new Map<number, { receive(message: PortMessage): void; close(): void }>();

  function open(port: number): MessagePort {
    const { port1: relay, port2: given } = new MessageChannel();
    const waiting: (Wire | typeof CLOSED)[] = [];
    let onTheWay = 0;

    function sendWaiting(): void {
      while (waiting.length > 0 && onTheWay < MOST_ON_THE_WAY) {
        const message = waiting.shift();
        if (message === CLOSED) {
          relays.delete(port);
          send({ port, closed: true });
        } else {
          onTheWay += 1;
          send({ port, message });
        }
      }
    }
    function add(message: Wire | typeof CLOSED): void {
      waiting.push(message);
      sendWaiting();
    }

    relays.set(port, {
      receive(message) {
        if ('taken' in message) {
          onTheWay -= message.taken;
          sendWaiting();
        } else if ('closed' in message) {
          relays.delete(port);
          relay.close();
        } else {
          // A message that is undefined has lost its key on the way.
          relay.postMessage(message.message, buffersOf(message.message));
          send({ port, taken: 1 });
        }
      },
      close: () => relay.close(),
    });
    relay.addEventListener('message', ({ data }: MessageEvent<Wire>) => add(data));
    relay.addEventListener('close', () => add(CLOSED));
    relay.start();
    return given;
  }

  function closeAll(): void {
    for (const relay of relays.values()) relay.close();
    relays.clear();
  }

  return Object.freeze({
    open,
    receive: (message: PortMessage) => relays.get(message.port)?.receive(message),
    closeAll,
  });
}

const CLOSED = Symbol('closed');

/** A byte array that is a message of its own has its buffer for itself: it is handed on without a copy. */
function buffersOf(message: Wire): Transferable[] {
  return message instanceof Uint8Array ? [message.buffer as ArrayBuffer] : [];
}
