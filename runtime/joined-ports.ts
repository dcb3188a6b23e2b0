import { createEventSource } from './event-source.ts';
import type { Port, Wire } from './port.ts';

interface PortEnd extends Port {
  receive(item: { message: Wire } | 'closed'): void;
}

/**
 * Two ends of one conversation inside the main process. An end that is sent to a page or a host stays here:
 * the link to that process starts it, and carries what arrives at it over the border and back.
 */
export function createJoinedPorts(): readonly [Port, Port] {
  const first: PortEnd = createEnd(() => second);
  const second: PortEnd = createEnd(() => first);
  return [first, second];
}

function createEnd(other: () => PortEnd): PortEnd {
  const events = createEventSource<{ message: Wire; closed: void }>();
  const waiting: ({ message: Wire } | 'closed')[] = [];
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
        } else if (!closed) {
          events.emit('message', item.message);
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
    post(message: Wire) {
      if (!closed) other().receive({ message });
    },
    close() {
      if (closed) return;
      closed = true;
      waiting.length = 0;
      other().receive('closed');
    },
    receive(item: { message: Wire } | 'closed') {
      if (closed) return;
      waiting.push(item);
      // The end of a conversation is news even to an end that was never started.
      if (item === 'closed') started = true;
      deliverSoon();
    },
  });
}
