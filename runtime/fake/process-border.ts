import type { Port, Wire } from '../port.ts';
import { createMessageReader, toFrames, type SocketMessage } from '../socket-messages.ts';

/** What arrives on the other side of a process border. Fails where a real border could not carry the message. */
export function copyMessage(message: SocketMessage): SocketMessage {
  let copy = message;
  const read = createMessageReader((received) => void (copy = received));
  for (const frame of toFrames(message)) read(typeof frame === 'string' ? frame : new Uint8Array(frame));
  return copy;
}

export function copyWire(payload: Wire): Wire {
  const copy = copyMessage({ answer: 0, payload });
  return 'payload' in copy ? copy.payload : undefined;
}

/** The ports that one process was given. They end with it, and every message is copied on its way. */
export function createPortsOfProcess() {
  const held = new Set<Port>();

  function receive(ports: readonly Port[]): readonly Port[] {
    return ports.map((port) => {
      held.add(port);
      return Object.freeze<Port>({
        on(name, listener) {
          if (name !== 'message') return port.on(name, listener);
          return port.on('message', (message) => listener(copyWire(message) as never));
        },
        start: port.start,
        post: (message, taken) => port.post(copyWire(message), taken),
        close: port.close,
      });
    });
  }

  function release(): void {
    for (const port of held) port.close();
    held.clear();
  }

  return Object.freeze({ receive, release });
}
