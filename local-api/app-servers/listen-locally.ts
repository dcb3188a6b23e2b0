import type { AddressInfo, Server } from 'node:net';

/** Far more than browsers and agents use. Whoever takes all files that this process may open keeps it from saving. */
const MOST_CONNECTIONS = 300;

/** Only programs on this computer reach the server. Answers the port, which the system chooses unless one is given. */
export async function listenLocally(server: Server, port = 0): Promise<number> {
  server.maxConnections = MOST_CONNECTIONS;
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(port, '127.0.0.1', resolve);
  });
  return (server.address() as AddressInfo).port;
}
