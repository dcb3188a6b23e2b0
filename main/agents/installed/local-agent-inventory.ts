import { writeDurableFile } from '#local-api/files/durable-file.ts';
import { readRegularFile } from '#local-api/files/regular-file.ts';
import {
  isLocalAgentInstallationId,
  type LocalAgentInstallationId,
} from '#shared/agents/installed/installation-ids.ts';
import type { AgentLocalConnection } from '#shared/agents/installed/local-connection.ts';
import { describeError } from '#shared/describe-error.ts';
import { fieldsOf, parseFields } from '#shared/fields.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';

/** What the user's agents tell of themselves. Their programs run for that, so whoever asks must want to show it. */
export interface LocalAgentInventory {
  /**
   * What is known of the last day, unless a refresh is wanted. Whoever asks meanwhile gets the same answer, and that of a
   * refresh once there is one.
   */
  discover(agentId: LocalAgentInstallationId, refresh: boolean): Promise<AgentLocalConnection>;
}

interface Scan {
  readonly stop: AbortController;
  readonly connection: Promise<AgentLocalConnection>;
}

const KNOWN_MS = 24 * 60 * 60_000;
const MAX_BYTES = 64 * 1024;
const VERSION = 3;

/** `inspect` asks an agent, and never fails. */
export function createLocalAgentInventory(
  filePath: string,
  inspect: (
    agentId: LocalAgentInstallationId,
    signal: AbortSignal,
  ) => Promise<Omit<AgentLocalConnection, 'scannedAt'>>,
): LocalAgentInventory {
  const scans = new Map<LocalAgentInstallationId, Scan>();
  const writes = createKeyedQueue<string>();
  let reading: ReturnType<typeof readConnections> | null = null;

  function discover(agentId: LocalAgentInstallationId, refresh: boolean): Promise<AgentLocalConnection> {
    const running = scans.get(agentId);
    if (running && !refresh) return running.connection;
    running?.stop.abort();
    const stop = new AbortController();
    const connection = scan(agentId, refresh, stop.signal).finally(() => {
      if (scans.get(agentId)?.stop === stop) scans.delete(agentId);
    });
    scans.set(agentId, { stop, connection });
    return connection;
  }

  async function scan(
    agentId: LocalAgentInstallationId,
    refresh: boolean,
    signal: AbortSignal,
  ): Promise<AgentLocalConnection> {
    reading ??= readConnections(filePath);
    const known = await reading;
    const last = refresh ? undefined : known.get(agentId);
    const scannedAt = Date.now();
    const age = scannedAt - (last?.scannedAt ?? 0);
    if (last && age >= 0 && age < KNOWN_MS) return last;

    const connection = { ...(await inspect(agentId, signal)), scannedAt };
    if (signal.aborted) return discover(agentId, false);
    // Who reads that something is wrong mends it and looks again, or the computer was only busy.
    if (connection.failureCode === null) known.set(agentId, connection);
    else known.delete(agentId);
    const write = () =>
      writeDurableFile(
        filePath,
        JSON.stringify({ version: VERSION, connections: Object.fromEntries(known) }),
      );
    await writes.run(filePath, write).catch((error: unknown) => {
      console.warn('What agents tell of themselves could not be stored:', describeError(error));
    });
    return connection;
  }

  return Object.freeze({ discover });
}

/** None when the file is missing or damaged: the agents can be asked again. */
async function readConnections(
  filePath: string,
): Promise<Map<LocalAgentInstallationId, AgentLocalConnection>> {
  const bytes = await readRegularFile(filePath, MAX_BYTES).catch(() => null);
  const { version, connections } = fieldsOf(parseFields(bytes?.toString()));
  const known = new Map<LocalAgentInstallationId, AgentLocalConnection>();
  for (const [agentId, value] of Object.entries(version === VERSION ? fieldsOf(connections) : {})) {
    const connection = parseConnection(value);
    if (connection && isLocalAgentInstallationId(agentId)) known.set(agentId, connection);
  }
  return known;
}

function parseConnection(value: unknown): AgentLocalConnection | null {
  const { version, isReady, scannedAt } = fieldsOf(value);
  if (typeof version !== 'string' || !/^[\d.]{1,80}$/.test(version)) return null;
  if (typeof isReady !== 'boolean' || typeof scannedAt !== 'number') return null;
  return { version, isReady, failureCode: null, scannedAt };
}
