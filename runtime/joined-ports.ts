import { createEventSource } from './event-source.ts';
import type { Port, Wire } from './port.ts';

type Taken = () => void;
type Item = { message: Wire; taken: Taken | undefined } | 'closed';

/** What a link to another process uses of an end that was sent there. */
export interface JoinedPort extends Port {
  /**
   * Takes the place of the "message" listeners. The link calls `taken` when the message has left this process,
   * so that a sender who waits for it never fills this process's memory.
   */
  forwardTo(forward: (message: Wire, taken: Taken) => void): void;
}
interface PortEnd extends JoinedPort {
  receive(item: Item): void;
}

/**
 * Two ends of one conversation inside the main process. An end that is sent to a page or a host stays here:
 * the link to that process starts it, and carries what arrives at it over the border and back.
 */
export function createJoinedPorts(): readonly [JoinedPort, JoinedPort] {
  const first: PortEnd = createEnd(() => second);
  const second: PortEnd = createEnd(() => first);
  return [first, second];
}

function createEnd(other: () => PortEnd): PortEnd {
  const events = createEventSource<{ message: Wire; closed: void }>();
  const waiting: Item[] = [];
  let forward: ((message: Wire, taken: Taken) => void) | null = null;
  let started = false;
  let closed = false;
  let delivering = false;

  // Messages arrive after the sender's own turn, so that neither end runs in the middle of the other's work.
  function deliverSoon(): void {
    if (!started || delivering || waiting.length === 0) return;
    delivering = true;
    queueMicrotask(() => {
      delivering = false;
      for (let item = waiting.shift(); item !== undefined; item = waiting.shift()) {
        if (item === 'closed') {
          closed = true;
          events.emit('closed', undefined);
        } else if (!closed && forward !== null) {
          forward(item.message, item.taken ?? (() => {}));
        } else if (!closed) {
          events.emit('message', item.message);
          item.taken?.();
        }
      }
    });
  }

  return Object.freeze({
    on: events.on,
    start() {
      started = true;
      deliverSoon();
    },
    forwardTo(next: (message: Wire, taken: Taken) => void) {
      forward = next;
    },
    post(message: Wire, taken?: Taken) {
      if (!closed) other().receive({ message, taken });
    },
    close() {
      if (closed) return;
      closed = true;
      waiting.length = 0;
      other().receive('closed');
    },
    receive(item: Item) {
      if (closed) return;
      waiting.push(item);
      deliverSoon();
    },
  });
}
