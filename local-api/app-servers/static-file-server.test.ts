/*
 * Asks a running server over bare sockets, as different users and in great number, to see whom it
 * answers and how many it holds.
 */
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { startStaticFileServer } from './static-file-server.ts';

// Only root can make a connection for somebody else.
test.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
  'a page is served to its user, and to no other user of the computer',
  async () => {
    const page = path.join(makeTestFolder(), 'index.html');
    writeFileSync(page, 'Our plans');
    const { port, close } = await startStaticFileServer(page, 'own.localhost');
    onTestFinished(close);

    async function askAs(user: number, address = '127.0.0.1'): Promise<string> {
      // The system notes as a connection's owner whoever the process acts for when the socket is
      // made. That happens only after `connect` returns, so root comes back once it is connected,
      // or has failed. The server compares with the real user, which stays 0 throughout.
      process.seteuid!(user);
      const socket = connect(port, address);
      await once(socket, 'connect').finally(() => process.seteuid!(0));
      socket.write('GET / HTTP/1.1\r\nhost: localhost\r\nconnection: close\r\n\r\n');
      return text(socket);
    }
    expect(await askAs(0)).toContain('Our plans');
    expect(await askAs(65_534)).toContain('403 Forbidden');
    // Linux lists this connection's near end among those of IPv6, with a longer address.
    expect(await askAs(65_534, '::ffff:127.0.0.1')).toContain('403 Forbidden');
  },
);

test('strangers cannot take up all files that this process may open', async () => {
  const page = path.join(makeTestFolder(), 'index.html');
  writeFileSync(page, 'Our plans');
  const { port, close } = await startStaticFileServer(page, 'own.localhost');
  onTestFinished(close);
  const strangers = Array.from({ length: 400 }, () =>
    connect(port, '127.0.0.1')
      .on('error', () => {})
      .resume(),
  );
  // The server drops the 100 beyond its limit only after they have connected, so the count is
  // polled until it has fallen from up to 400 to 300.
  const open = () => strangers.filter(({ readyState }) => readyState === 'open').length;
  await expect.poll(open).toBe(300);
});
