import { readFile } from 'node:fs/promises';
import type { Socket } from 'node:net';

/** A connection stays with its user, and it may take 30 ms to look through all of them. */
const known = new WeakMap<Socket, Promise<boolean>>();

/**
 * Whether the program at the other end belongs to the user of this one: people who share a computer reach each other's
 * ports. Only Linux tells; elsewhere everybody counts.
 */
export async function isOfSameUser(socket: Socket): Promise<boolean> {
  const answer = known.get(socket) ?? findOut(socket);
  known.set(socket, answer);
  return answer;
}

async function findOut(socket: Socket): Promise<boolean> {
  const tables = ['/proc/net/tcp', '/proc/net/tcp6'].map((file) => readFile(file, 'latin1').catch(() => ''));
  const connections = (await Promise.all(tables)).join('');
  const [theirs, ours] = [
    nameEnd(socket.remoteAddress, socket.remotePort),
    nameEnd(socket.localAddress, socket.localPort),
  ];
  // "12: 0100007F:C3A2 0100007F:6271 01 00000000:00000000 00:00000000 00000000  1000 …", with more before each address for
  // whoever comes from "::ffff:127.0.0.1"
  const [, user] = new RegExp(`: \\w*${theirs} \\w*${ours} (?:\\S+ +){4}(\\d+)`).exec(connections) ?? [];
  return user === undefined || Number(user) === process.getuid?.();
}

function nameEnd(address = '', port = 0): string {
  const bytes = address.split('.').map(Number).toReversed();
  return [Buffer.from(bytes), Buffer.from([port >> 8, port & 255])]
    .map((part) => part.toString('hex').toUpperCase())
    .join(':');
}
