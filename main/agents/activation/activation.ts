/*
 * Connects the activation service to the rest of the application: to the requests of pages, the
 * search for installed agents, the installer and the end of the application. For each agent it
 * builds a route, which says whether the agent is there and how it could be installed. The service
 * follows that route, and the list of offers uses the same one to see which agents are out of
 * date. Changes go to all windows through the bridge, and pages answer with ids and actions that
 * are checked here first.
 */
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { LOCAL_AGENT_CATALOG } from '#local-api/agents/catalog/agent-catalog.ts';
import {
  LOCAL_AGENT_INSTALLATIONS,
  managedAgentFolder,
} from '#local-api/agents/catalog/agent-installations.ts';
import type { DesktopRuntime } from '#runtime/port.ts';
import type { AgentSetupOffer } from '#shared/agents/activation/agent-setup-offer.ts';
import { localAgentSetupBridge } from '#shared/agents/agent-bridge.ts';
import {
  isLocalAgentInstallationId,
  LOCAL_AGENT_INSTALLATION_IDS,
  type LocalAgentInstallationId,
} from '#shared/agents/installed/installation-ids.ts';
import { answerRequests, tellWindows } from '../../page-bridge.ts';
import type { Platform } from '../../platform/platform.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { Windows } from '../../windows/windows.ts';
import type { InstalledAgents } from '../installed/installed-agents.ts';
import { ActivationError } from './activation-error.ts';
import { createActivationJournal } from './activation-journal.ts';
import { createActivationService, type ActivationRoute, type InstallProgress } from './activation-service.ts';
import { createManagedInstaller } from './managed-installer.ts';
import { findManagedRecipe, type ManagedRecipe } from './managed-recipes.ts';
import { installFromRegistry } from './package-registry.ts';
import { verifyProgram } from './verify-program.ts';

interface AgentActivationSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly userDataPath: string;
  readonly platform: Platform;
  readonly windows: Pick<Windows, 'quitting'>;
  readonly agents: InstalledAgents;
}

/** Leads those who lack an agent to one: by installing it, or by its maker's guide. */
export function startAgentActivation(setup: AgentActivationSetup): void {
  const { runtime, ipc, userDataPath, platform, windows, agents } = setup;
  const { nodePlatform, homedir } = platform.executableDiscovery;
  const installer = createManagedInstaller({ homedir, fetch, verify: verifyProgram });
  const recipeOf = (id: LocalAgentInstallationId) => findManagedRecipe(id, nodePlatform, process.arch);
  const service = createActivationService({
    findRoute,
    journal: createActivationJournal(path.join(userDataPath, 'local-agent-activation.json')),
    onChanged: (snapshot) =>
      tellWindows(runtime, localAgentSetupBridge.localAgentActivation.subscribe, snapshot),
    onReady: agents.lookAgain,
  });
  // Quitting thereby waits for running work to be cancelled and for the journal to be written.
  windows.quitting.join({ closeAll: service.stopAll });
  // Done in the background for agents with a recipe. A failure is only logged, since agents can be
  // set up without it.
  for (const id of LOCAL_AGENT_INSTALLATION_IDS.filter(recipeOf)) {
    installer.tidy(id).catch((error: unknown) => console.warn(`Leftovers of ${id} stay:`, error));
  }

  function findRoute(setupId: LocalAgentInstallationId): ActivationRoute | null {
    // No route means that the agent does not exist for this platform: it is not offered, and
    // starting it fails with `unsupported`.
    if (!LOCAL_AGENT_CATALOG[setupId].platforms.includes(nodePlatform)) return null;
    const recipe = recipeOf(setupId);
    // Without a recipe this is null, and the service sends the user to the guide instead.
    return {
      install: recipe && ((progress) => install(setupId, recipe, progress)),
      async isInstalled() {
        const found = await agents.find(setupId);
        if (found.status === 'found') {
          // Whoever is sent here has it, but one that is too old or broken is of no use.
          if (!recipe) return agents.isUsable(setupId);
          // A version of ours that another has replaced is installed anew.
          const ours = managedAgentFolder(await realpath(homedir), setupId);
          // The first part of the relative path tells whose program it is. `1.0.0/bin/codex` gives
          // `1.0.0`, which must equal the version of the recipe. A program outside our folder
          // gives `..` and is accepted in whatever version it has.
          const [version] = path.relative(ours, found.executable.canonicalIdentity).split(path.sep);
          return version === '..' || version === recipe.version;
        }
        // Another program has the agent's name.
        if (found.status === 'not-found' || found.reasonCode === 'identity-mismatch') return false;
        // The search came to no clear result. Answering false would start an installation beside
        // an agent that may be there, so the operation fails instead.
        throw new ActivationError('installation-check');
      },
    };
  }

  async function install(
    setupId: LocalAgentInstallationId,
    recipe: ManagedRecipe,
    progress: InstallProgress,
  ): Promise<void> {
    const { artifact } = recipe;
    // A complete address is downloaded as it is. One that does not parse alone is the rest of a
    // path, and gets the registry in front of it.
    if (URL.canParse(artifact.url)) return installer.install(setupId, recipe, progress);
    return installFromRegistry(platform.executableDiscovery, progress.signal, (registry) => {
      // Joined as plain text, so one of the two has to bring the slash between them. The recipe
      // itself stays unchanged, and the digest that it demands is the same for any registry.
      const placed = { ...artifact, url: registry + artifact.url };
      return installer.install(setupId, { ...recipe, artifact: placed }, progress);
    });
  }

  /** One of ours is there, and not the newest that we know. */
  async function hasUpdate(setupId: LocalAgentInstallationId): Promise<boolean> {
    if (!recipeOf(setupId) || (await agents.find(setupId)).status !== 'found') return false;
    // Found, and yet not accepted by its route: with a recipe, that is a program in our folder
    // whose version differs. The route exists, because the search has found the agent.
    return !(await findRoute(setupId)!.isInstalled());
  }

  async function listOffers(): Promise<readonly AgentSetupOffer[]> {
    const ids = LOCAL_AGENT_INSTALLATION_IDS.filter(findRoute);
    const companions = ids.flatMap((id) => {
      const { companionBundleId: bundleId } = LOCAL_AGENT_CATALOG[id];
      // Agents without a companion are left out of the inspection, so its results are matched by
      // id and not by position.
      return bundleId === undefined ? [] : { id, bundleId };
    });
    const seen = await platform.companionApps.inspect(companions);
    const present = seen.filter(({ status }) => status === 'present').map(({ companionId }) => companionId);
    // Keeps the order of `ids`, on which the index below relies. A check that fails counts as no
    // update, so that one agent cannot cost the whole list.
    const outdated = await Promise.all(ids.map((id) => hasUpdate(id).catch(() => false)));
    return ids.map((setupId, index) => ({
      setupId,
      displayName: LOCAL_AGENT_INSTALLATIONS[setupId].displayName,
      publisher: LOCAL_AGENT_CATALOG[setupId].publisher,
      version: recipeOf(setupId)?.version ?? null,
      hasCompanion: present.includes(setupId),
      hasUpdate: outdated[index]!,
    }));
  }

  answerRequests(ipc, localAgentSetupBridge, {
    listAgentSetupOffers: listOffers,
    localAgentActivation: {
      read: service.read,
      start: (_event, { setupId }) => service.start(requireAgent(setupId)),
      act(_event, { operationId, action }) {
        // The action comes from a page and is used as the name of a method. Only these three get
        // through, so `stopAll` cannot be reached this way.
        switch (action) {
          case 'cancel':
          case 'check':
          case 'dismiss':
            return service[action](String(operationId));
          default:
            throw new Error('Invalid activation action.');
        }
      },
      async openGuide(_event, { setupId }) {
        // The page names only the agent. The address comes from the catalog, so a page cannot have
        // another one opened.
        await platform.externalNavigation.open(LOCAL_AGENT_CATALOG[requireAgent(setupId)].guideUrl);
      },
    },
  });
}

/**
 * Turns whatever a page has sent into a known id, or throws before it is used as a key of the
 * catalog.
 */
function requireAgent(setupId: unknown): LocalAgentInstallationId {
  if (isLocalAgentInstallationId(setupId)) return setupId;
  throw new ActivationError('unsupported');
}
