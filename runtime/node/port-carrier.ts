import type { JoinedPort } from '../joined-ports.ts';
import type { Wire } from '../port.ts';

/** What crosses the border between the main process and a host. */
export type HostFrame =
  /** A message of the process itself; the numbers name the ports that come with it. */
  { readonly delivery: Wire; readonly ports: readonly number[] } | PortFrame;
type PortFrame =
  | { readonly port: number; readonly message: Wire }
  | { readonly port: number; readonly taken: number }
  | { readonly port: number; readonly closed: true };

export interface PortCarrier {
  /** Joins this end with the one that the other process carries under the same number. */
  carry(id: number, port: JoinedPort): void;
  receive(frame: PortFrame): void;
  /** The other process is gone. */
  closeAll(): void;
}

/** Messages of one port on their way at a time. The others wait in the process that sent them. */
const MAX_ON_THE_WAY = 16;

interface Carried {
  receive(frame: PortFrame): void;
  close(): void;
}

/** Joins ports of two processes over one connection between them; each process has a carrier. */
export function createPortCarrier(send: (frame: PortFrame) => void): PortCarrier {
  const carried = new Map<number, Carried>();

  function carry(id: number, port: JoinedPort): void {
    const waiting: ({ message: Wire; taken: () => void } | 'closed')[] = [];
    const onTheWay: (() => void)[] = [];
    let taken = 0;

    function sendWaiting(): void {
      while (waiting.length > 0 && onTheWay.length < MAX_ON_THE_WAY) {
        const next = waiting.shift()!;
        if (next === 'closed') {
          carried.delete(id);
          send({ port: id, closed: true });
        } else {
          onTheWay.push(next.taken);
          send({ port: id, message: next.message });
        }
      }
    }

    /** Many messages are confirmed together. */
    function confirmSoon(): void {
      taken += 1;
      if (taken > 1) return;
      setImmediate(() => {
        if (carried.has(id)) send({ port: id, taken });
        taken = 0;
      });
    }

    carried.set(id, {
      receive(frame) {
        if ('taken' in frame) {
          for (const confirm of onTheWay.splice(0, frame.taken)) confirm();
          sendWaiting();
        } else if ('closed' in frame) {
          carried.delete(id);
          port.close();
        } else {
          // A message that is undefined has lost its key on the way from a page.
          port.post(frame.message, confirmSoon);
        }
      },
      close: () => port.close(),
    });
    port.forwardTo((message, confirm) => {
      waiting.push({ message, taken: confirm });
      sendWaiting();
    });
    port.on('closed', () => {
      waiting.push('closed');
      sendWaiting();
    });
    port.start();
  }

  function closeAll(): void {
    for (const port of carried.values()) port.close();
    carried.clear();
  }

  return Object.freeze({
    carry,
    receive: (frame: PortFrame) => carried.get(frame.port)?.receive(frame),
    closeAll,
  });
}
