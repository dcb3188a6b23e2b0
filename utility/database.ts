import { openParentLink } from '#runtime/node/host-link.ts';
import type { Wire } from '#runtime/port.ts';
import type { DatabaseHostMessage } from '#shared/previews/databases/database-records.ts';
import { createDatabaseHost } from './databases/database-host.ts';

/** A process for one open database: whatever the file does to its engine, it does to nobody else. */

// Before the link, which ends this process too when the main process is gone, but only after a query has ended.
process.once('disconnect', () => process.kill(process.pid, 'SIGKILL'));
const parent = openParentLink();
if (!parent) throw new Error('A database host must be launched by the application.');

const host = createDatabaseHost(() => process.exit());
parent.on('message', ({ data }) => void answer(parent, data as unknown as DatabaseHostMessage));

async function answer(link: NonNullable<typeof parent>, message: DatabaseHostMessage): Promise<void> {
  const given = await host.receive(message);
  if (given) link.post(given as unknown as Wire);
}
