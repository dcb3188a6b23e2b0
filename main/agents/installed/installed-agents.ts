/*
 * Finds the programs of installed agents for terminals and conversations, and answers windows that
 * ask what is installed. One resolver serves both the scanner, which lists all agents for windows,
 * and `find`, which looks for a single one without using the scanner's snapshot. The inventory
 * goes a step further and has a program inspected, which it gets through `findRuntimeProgram`.
 * Starting also registers the request handlers; no scan begins until a window or `lookAgain` asks
 * for one.
 */
import path from 'node:path';
import { LOCAL_AGENT_CATALOG, localAgentCapabilities } from '#local-api/agents/catalog/agent-catalog.ts';
import { LOCAL_AGENT_INSTALLATIONS } from '#local-api/agents/catalog/agent-installations.ts';
import {
  assertExecutableIdentity,
  createLocalAgentExecutableResolver,
  type ExecutableObservation,
} from '#local-api/agents/catalog/executable-resolver.ts';
import { findAgentRuntime } from '#local-api/agents/runtimes/agent-runtimes.ts';
import { inspectAgentProgram } from '#local-api/agents/runtimes/check-program.ts';
import type { DesktopRuntime } from '#runtime/port.ts';
import { codedError } from '#shared/coded-error.ts';
import { localAgentBridge } from '#shared/agents/agent-bridge.ts';
import {
  isLocalAgentInstallationId,
  LOCAL_AGENT_INSTALLATION_IDS,
  type LocalAgentInstallationId,
} from '#shared/agents/installed/installation-ids.ts';
import type { TerminalAgentLaunch } from '#shared/terminals/terminal-agent-launch.ts';
import { answerRequests, tellWindows } from '../../page-bridge.ts';
import type { Platform } from '../../platform/platform.ts';
import type { Projects } from '../../projects/projects.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import { createInstallationScanner } from './installation-scanner.ts';
import { createLocalAgentInventory } from './local-agent-inventory.ts';

interface InstalledAgentsSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly userDataPath: string;
  readonly platform: Platform;
  readonly projects: Pick<Projects, 'isOpenWorkspaceRoot'>;
}

/** The coding agents that people have installed themselves. */
export interface InstalledAgents {
  /** Looks for it afresh, whatever the last scan has found. */
  findTerminalAgent(launcherId: string): Promise<TerminalAgentLaunch>;
  /** The program of a runtime, which conversations start. */
  findRuntimeProgram(runtimeId: string): Promise<TerminalAgentLaunch>;
  find(agentId: LocalAgentInstallationId): Promise<ExecutableObservation>;
  /** Whether conversations could begin with it once it has an account. Its program is asked for that. */
  isUsable(agentId: LocalAgentInstallationId): Promise<boolean>;
  /** An agent may have come or gone; windows are told. */
  lookAgain(): void;
}

export function startInstalledAgents({
  runtime,
  ipc,
  userDataPath,
  platform,
  projects,
}: InstalledAgentsSetup): InstalledAgents {
  const { executableDiscovery } = platform;
  const { nodePlatform, homedir } = executableDiscovery;
  // Tells the resolver whether a folder lies in an open project, at whatever depth. With
  // `/home/me` as home, `/home/me/app/bin` counts when `/home/me/app` is open, but not when only
  // `/home/me` is.
  const resolver = createLocalAgentExecutableResolver(executableDiscovery, (folder) => {
    // A home folder may be open as a project, and still its programs are the user's own.
    const isOpen = (parent: string) => parent !== homedir && projects.isOpenWorkspaceRoot(parent);
    return listParents(folder).some(isOpen);
  });
  const scanner = createInstallationScanner(
    resolver,
    nodePlatform,
    (snapshot) => tellWindows(runtime, localAgentBridge.onLocalAgentInstallationsChanged, snapshot),
    (results) => tellWindows(runtime, localAgentBridge.onLocalAgentInstallationProgress, results),
  );
  const inventory = createLocalAgentInventory(
    path.join(userDataPath, 'agent-runtime-inventory.json'),
    (agentId, signal) => {
      const { runtimeId } = LOCAL_AGENT_CATALOG[agentId];
      // The program is passed as a promise that is not awaited here, so a missing one reaches the
      // inspection as a rejection.
      return inspectAgentProgram(findAgentRuntime(runtimeId)!, findRuntimeProgram(runtimeId), signal);
    },
  );
  answerRequests(ipc, localAgentBridge, {
    discoverLocalAgentInstallations: (_event, { refresh }) => scanner.discover(refresh === true),
    discoverAgentLocalConnection(_event, { agentId, refresh }) {
      // The id comes from a page, and its declared type is not enforced at run time. Without this
      // check an unknown one would only fail later, at the catalog lookup.
      if (!isLocalAgentInstallationId(agentId)) throw new TypeError('This agent is not known.');
      return inventory.discover(agentId, refresh === true);
    },
  });

  async function findTerminalAgent(launcherId: string): Promise<TerminalAgentLaunch> {
    const isKnown = isLocalAgentInstallationId(launcherId);
    // An unknown id, an agent without terminal support on this platform and a missing program all
    // end in the same error below. Errors that `findProgram` throws itself pass through unchanged.
    if (isKnown && localAgentCapabilities(LOCAL_AGENT_CATALOG[launcherId], nodePlatform).terminal) {
      const program = await findProgram(launcherId);
      if (program) return program;
    }
    throw codedError('TERMINAL_AGENT_UNAVAILABLE', 'This agent was not found.');
  }

  async function findRuntimeProgram(runtimeId: string): Promise<TerminalAgentLaunch> {
    // If several agents name the same runtime, the first in the list of ids is taken. When none
    // does, `agentId` is undefined, no search is made, and the error below follows.
    const agentId = LOCAL_AGENT_INSTALLATION_IDS.find(
      (id) => LOCAL_AGENT_CATALOG[id].runtimeId === runtimeId,
    );
    const program = agentId && (await findProgram(agentId));
    if (program) return program;
    const message = 'This agent was not found. Install it, complete its setup in a terminal, then try again.';
    throw codedError('RUNTIME_NOT_INSTALLED', message);
  }

  /** Only a fresh look can tell that an agent is not there. */
  async function find(agentId: LocalAgentInstallationId): Promise<ExecutableObservation> {
    // The recalled context is tried first, and a hit there ends the search. Any other result, a
    // failure too, leads to a second try with a new context, whose result is returned as it is.
    const found = await resolver.resolve(agentId, await resolver.recallContext());
    return found.status === 'found' ? found : resolver.resolve(agentId, await resolver.createContext());
  }

  async function isUsable(agentId: LocalAgentInstallationId): Promise<boolean> {
    // The refresh bypasses the remembered answer, so a program that was replaced a minute ago is
    // judged as it is now.
    const { failureCode } = await inventory.discover(agentId, true);
    // No failure code becomes an empty string, which is not in the list, so the agent is usable.
    // So is one with `KEY_REQUIRED`, since an account would mend that.
    return !UNUSABLE.includes(failureCode ?? '');
  }

  function lookAgain(): void {
    // Nobody awaits this scan: its result reaches windows through the scanner's callback, and a
    // failure has to be caught here.
    scanner.discover(true).catch((error: unknown) => console.warn('Agents could not be looked for:', error));
  }

  /** Null when it is not there. Fails when nobody can say so. */
  async function findProgram(agentId: LocalAgentInstallationId): Promise<TerminalAgentLaunch | null> {
    const found = await find(agentId);
    // This must come before the null below, or an agent would be reported as not installed merely
    // because the shell gave no answer.
    if (found.status === 'failed' && found.reasonCode === 'environment-unavailable') {
      throw codedError('SHELL_SILENT', 'The user’s shell did not tell where programs are.');
    }
    if (found.status === 'failed' && found.reasonCode === 'permission-denied') {
      throw codedError('PROGRAM_FORBIDDEN', 'The program of this agent may not be run.');
    }
    if (found.status !== 'found') return null;
    // Awaited before anything is returned, so a program that does not pass ends in an error and is
    // never handed out for starting.
    await assertExecutableIdentity(found.executable);
    const { executablePath, environment } = found.executable;
    const { displayName } = LOCAL_AGENT_INSTALLATIONS[agentId];
    return { displayName, executablePath, args: [], environment };
  }

  return Object.freeze({ findTerminalAgent, findRuntimeProgram, find, isUsable, lookAgain });
}

const UNUSABLE = [
  'RUNTIME_VERSION_UNSUPPORTED',
  'RUNTIME_VERSION_UNVERIFIED',
  'PROTOCOL_UNAVAILABLE',
  'PROGRAM_BROKEN',
];

/**
 * The folder itself comes first, then each parent up to the root: `/a/b` gives `/a/b`, `/a` and
 * `/`. The recursion ends where `dirname` returns its own argument.
 */
function listParents(folder: string): readonly string[] {
  const parent = path.dirname(folder);
  return parent === folder ? [folder] : [folder, ...listParents(parent)];
}
