import { LOCAL_AGENT_CATALOG, localAgentCapabilities } from '#local-api/agents/catalog/agent-catalog.ts';
import { LOCAL_AGENT_INSTALLATIONS } from '#local-api/agents/catalog/agent-installations.ts';
import type { LocalAgentExecutableResolver } from '#local-api/agents/catalog/executable-resolver.ts';
import type { EnvironmentSnapshot } from '#local-api/programs/command-environment.ts';
import {
  LOCAL_AGENT_INSTALLATION_IDS,
  type LocalAgentInstallationId,
} from '#shared/agents/installed/installation-ids.ts';
import type {
  LocalAgentInstallationResult,
  LocalAgentInstallationSnapshot,
} from '#shared/agents/installed/installation-snapshot.ts';

/** Knows which agents are installed. No agent is started for that. */
export interface InstallationScanner {
  /** What was found last, unless there is nothing yet or a refresh is wanted: then a scan that begins after this call. */
  discover(refresh: boolean): Promise<LocalAgentInstallationSnapshot>;
}

export function createInstallationScanner(
  resolver: LocalAgentExecutableResolver,
  platform: string,
  onScanned: (snapshot: LocalAgentInstallationSnapshot) => void,
): InstallationScanner {
  let latest: LocalAgentInstallationSnapshot | null = null;
  let running: Promise<LocalAgentInstallationSnapshot> | null = null;
  let next: Promise<LocalAgentInstallationSnapshot> | null = null;

  async function discover(refresh: boolean): Promise<LocalAgentInstallationSnapshot> {
    if (latest && !refresh) return latest;
    if (running && refresh) {
      next ??= running.finally(() => (next = null)).then(start, start);
      return next;
    }
    return running ?? start();
  }

  function start(): Promise<LocalAgentInstallationSnapshot> {
    running = scan().finally(() => (running = null));
    return running;
  }

  async function scan(): Promise<LocalAgentInstallationSnapshot> {
    let context = await resolver.createContext();
    // At the start of a computer the user's shell may take too long; a second time it is quick.
    if (!context.complete) context = await resolver.createContext();
    const results = await Promise.all(LOCAL_AGENT_INSTALLATION_IDS.map((id) => lookFor(id, context)));
    latest = Object.freeze({ generation: (latest?.generation ?? 0) + 1, completedAt: Date.now(), results });
    onScanned(latest);
    return latest;
  }

  async function lookFor(
    agentId: LocalAgentInstallationId,
    context: EnvironmentSnapshot,
  ): Promise<LocalAgentInstallationResult> {
    const { status, ...details } = await resolver.resolve(agentId, context);
    const before = latest?.results.find((result) => result.agentId === agentId)?.status;
    const isRetained = status === 'failed' && (before === 'found' || before === 'retained');
    return {
      agentId,
      displayName: LOCAL_AGENT_INSTALLATIONS[agentId].displayName,
      ...localAgentCapabilities(LOCAL_AGENT_CATALOG[agentId], platform),
      status: isRetained ? 'retained' : status,
      ...('reasonCode' in details && { reasonCode: details.reasonCode }),
    };
  }

  return Object.freeze({ discover });
}
