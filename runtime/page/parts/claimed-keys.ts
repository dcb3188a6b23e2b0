import type { KeyPress, Wire } from '../../port.ts';
import { isSameKey } from '../../same-key.ts';
import { RUNTIME_CHANNELS } from '../../socket-messages.ts';
import type { DocumentSocket } from './document-socket.ts';

/** Key presses that the main process wants for itself: the page sees their repeats and releases only. */
export function holdClaimedKeys(socket: DocumentSocket): void {
  let claimed: readonly KeyPress[] = [];
  const change = (keys: Wire) => void (claimed = keys as unknown as readonly KeyPress[]);
  socket.on(RUNTIME_CHANNELS.claimedKeys, change);
  socket.request(RUNTIME_CHANNELS.claimedKeys).then(change, () => {}); // without a connection nobody claims

  addEventListener(
    'keydown',
    (event) => {
      const pressed = {
        key: event.key,
        shift: event.shiftKey,
        control: event.ctrlKey,
        alt: event.altKey,
        meta: event.metaKey,
      };
      if (event.repeat || !claimed.some((key) => isSameKey(key, pressed))) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      socket.send(RUNTIME_CHANNELS.claimedKey, pressed);
    },
    true,
  );
}
