/*
 * Scans for every known agent and gives each completed scan to `onScanned` as a numbered snapshot.
 * `discover` joins a running scan, starts one, or queues a single refresh behind it. The last
 * snapshot is kept, because a failed look is judged by what was known before.
 */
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
  /**
   * Looks into the folders that are known, which takes no time. A refresh also asks the user's shell for new ones, and
   * begins after this call.
   */
  discover(refresh: boolean): Promise<LocalAgentInstallationSnapshot>;
}

export function createInstallationScanner(
  resolver: LocalAgentExecutableResolver,
  platform: string,
  onScanned: (snapshot: LocalAgentInstallationSnapshot) => void,
  /** While the shell is asked for the first time, some agents are found without it. */
  onProgress: (results: readonly LocalAgentInstallationResult[]) => void = () => {},
): InstallationScanner {
  let latest: LocalAgentInstallationSnapshot | null = null;
  let running: Promise<LocalAgentInstallationSnapshot> | null = null;
  let next: Promise<LocalAgentInstallationSnapshot> | null = null;

  async function discover(refresh: boolean): Promise<LocalAgentInstallationSnapshot> {
    if (running && refresh) {
      // All refreshes that arrive during one scan share this promise. `next` is cleared before the
      // fresh scan starts, so a later refresh queues another one. `startFresh` stands for both
      // outcomes, so a failed scan does not cancel the refresh behind it.
      next ??= running.finally(() => (next = null)).then(startFresh, startFresh);
      return next;
    }
    return running ?? start(refresh);
  }

  const startFresh = () => start(true);

  function start(refresh: boolean): Promise<LocalAgentInstallationSnapshot> {
    // The field is cleared before those who await this promise go on, so a call they make next
    // begins a new scan.
    running = scan(refresh).finally(() => (running = null));
    return running;
  }

  async function scan(refresh: boolean): Promise<LocalAgentInstallationSnapshot> {
    const reading = refresh
      ? resolver.createContext()
      : resolver.recallContext(() => void discover(false).catch(() => {}));
    // Runs beside the real scan and is not awaited. If a complete snapshot has come first, these
    // poorer results are dropped.
    if (!latest) void lookForAll(OWN_ENVIRONMENT).then((results) => latest ?? onProgress(results));
    const results = await lookForAll(await reading);
    // Generations begin at 1 and grow by one with each completed scan; a scan that throws uses
    // none up.
    latest = Object.freeze({ generation: (latest?.generation ?? 0) + 1, completedAt: Date.now(), results });
    onScanned(latest);
    return latest;
  }

  function lookForAll(context: EnvironmentSnapshot): Promise<readonly LocalAgentInstallationResult[]> {
    return Promise.all(LOCAL_AGENT_INSTALLATION_IDS.map((id) => lookFor(id, context)));
  }

  async function lookFor(
    agentId: LocalAgentInstallationId,
    context: EnvironmentSnapshot,
  ): Promise<LocalAgentInstallationResult> {
    const { status, ...details } = await resolver.resolve(agentId, context);
    const before = latest?.results.find((result) => result.agentId === agentId)?.status;
    // A look that failed does not prove that the agent is gone. Found, failed, failed therefore
    // gives found, retained, retained, while an agent that was never found stays failed.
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

/**
 * Only the outer object is frozen: `environment` is the live `process.env`, so later changes to it
 * are seen.
 */
const OWN_ENVIRONMENT: EnvironmentSnapshot = Object.freeze({
  environment: process.env,
  complete: false,
  source: 'inherited-environment',
  reasonCode: 'environment-unavailable',
});
