import { createEventSource } from '../event-source.ts';
import { createJoinedPorts } from '../joined-ports.ts';
import type { Delivery, ParentLink } from '../port.ts';
import { createPortCarrier, type HostFrame } from './port-carrier.ts';

let link: ParentLink | undefined;

/** The link of this host process to the main process; null in any other process. The same one at each call. */
export function openParentLink(): ParentLink {
  link ??= process.send === undefined ? null : createParentLink();
  return link;
}

function createParentLink(): ParentLink {
  const events = createEventSource<{ message: Delivery }>();
  const carrier = createPortCarrier(send);
  let listening = false;

  function receive(frame: HostFrame): void {
    if ('port' in frame) {
      carrier.receive(frame);
      return;
    }
    const ports = frame.ports.map((id) => {
      const [port, carried] = createJoinedPorts();
      carrier.carry(id, carried);
      return port;
    });
    events.emit('message', { data: frame.delivery, ports });
  }

  // However the main process ended, its hosts end too.
  process.once('disconnect', () => process.exit());

  return Object.freeze({
    on(name: 'message', listener: (event: Delivery) => void) {
      const off = events.on(name, listener);
      // The script runtime keeps what arrives until somebody listens.
      if (!listening) process.on('message', receive);
      listening = true;
      return off;
    },
    post: (message) => send({ delivery: message, ports: [] }),
  } satisfies ParentLink);
}

/** A frame that can no longer be sent is of no use to anybody: the main process is gone. */
function send(frame: HostFrame): void {
  process.send!(frame, undefined, undefined, () => {});
}
