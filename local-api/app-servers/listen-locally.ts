import type { AddressInfo, Server } from 'node:net';

/** Only programs on this computer reach the server. Answers the port, which the system chooses. */
export async function listenLocally(server: Server): Promise<number> {
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  return (server.address() as AddressInfo).port;
}
