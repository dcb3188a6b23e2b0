import type { AddressInfo, Server } from 'node:net';

/** Only programs on this computer reach the server. Answers the port, which the system chooses unless one is given. */
export async function listenLocally(server: Server, port = 0): Promise<number> {
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(port, '127.0.0.1', resolve);
  });
  return (server.address() as AddressInfo).port;
}
