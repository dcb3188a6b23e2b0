import type { Server, Socket } from 'node:net';

export interface ConnectionLimit {
  /** This one has asked for something just now. */
  touch(socket: Socket): void;
  /** Only the browser can have sent what came with it. */
  trust(socket: Socket): void;
}

/** Far more than the browser uses, and far fewer than the files that a process may open. */
export const MOST_STRANGERS = 300;

/**
 * Every program of this machine can connect, and whoever takes all files that this process may open keeps it from
 * saving. A stranger too many ends the one that has been silent longest, so that there is always room for the browser.
 */
export function limitConnections(server: Server): ConnectionLimit {
  const strangers = new Set<Socket>(); // the longest silent one first

  server.on('connection', (socket) => {
    strangers.add(socket);
    socket.on('close', () => strangers.delete(socket));
    const [silent] = strangers;
    if (strangers.size > MOST_STRANGERS) silent?.destroy();
  });

  return Object.freeze({
    touch(socket: Socket) {
      if (strangers.delete(socket)) strangers.add(socket);
    },
    trust: (socket: Socket) => void strangers.delete(socket),
  });
}
