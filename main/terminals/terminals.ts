/*
 * Connects the terminal processes with windows, projects, agents and edit review. A request to
 * create a terminal runs inside the session of its project, where the reading of the texts, the
 * search for the agent and the start of the process overlap; a later request connects the page to
 * the process that runs. One service and one activity serve all windows, so terminals are told
 * apart by window and project. Both are closed when the application quits, and a project that
 * closes ends its own terminals.
 */
import path from 'node:path';
import type { DesktopRuntime, Page, RequestEvent } from '#runtime/port.ts';
import { codedError } from '#shared/coded-error.ts';
import { itemExecutionBridge } from '#shared/item-hosts/item-execution-bridge.ts';
import { terminalBridge } from '#shared/terminals/terminal-bridge.ts';
import type { TerminalAgentLaunch } from '#shared/terminals/terminal-agent-launch.ts';
import type { TerminalCreateRequest, TerminalSession } from '#shared/terminals/terminal-records.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import type { InstalledAgents } from '../agents/installed/installed-agents.ts';
import type { Files } from '../files/files.ts';
import type { ItemHosts } from '../item-hosts/item-hosts.ts';
import { connectPageToHost } from '../item-hosts/session-connection.ts';
import { answerRequests, tellPage } from '../page-bridge.ts';
import type { DesktopLocaleService } from '../localization/desktop-locale-service.ts';
import type { Projects } from '../projects/projects.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import type { Windows } from '../windows/windows.ts';
import { startAgentActivity } from '../agent-activity/agent-activity.ts';
import { createTerminalProcessService } from './terminal-process-service.ts';

/**
 * The whole object is also handed to startAgentActivity, so a field that is not read here, such as
 * userDataPath, can still be needed there.
 */
interface TerminalsSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly userDataPath: string;
  readonly locale: Pick<DesktopLocaleService, 't'>;
  readonly windows: Pick<Windows, 'quitting'>;
  readonly projects: Pick<Projects, 'sessions'>;
  readonly files: Pick<Files, 'editReview'>;
  readonly hosts: ItemHosts;
  readonly agents: InstalledAgents;
}

/** On a slow drive, a terminal is wanted sooner than that all texts have been read. */
const LONGEST_WAIT_FOR_TEXTS_MS = 2_000;

/** Shells in the projects of the user. */
export function startTerminals(setup: TerminalsSetup): void {
  const { runtime, ipc, windows, hosts, agents } = setup;
  const { sessions } = setup.projects;
  const { t } = setup.locale;
  const activity = startAgentActivity(setup);
  const service = createTerminalProcessService({
    runtime,
    module: path.join(runtime.facts.folders.application, 'out/utility/terminal.js'),
    appVersion: runtime.facts.version,
    hosts,
    activity,
    // The window may be gone by the time its process fails; then there is nobody to tell.
    onFailure(ownerId, failure) {
      const page = runtime.findPage(ownerId);
      if (page) tellPage(page, itemExecutionBridge.onSessionRuntimeFailure, failure);
    },
  });
  sessions.join({ name: 'terminal', endTasks: service.closeProject });
  windows.quitting.join({
    // The terminals go first, because the end of a terminal still calls close on the activity.
    async closeAll() {
      await service.closeAll();
      await activity.closeAll();
    },
    // Null means that no terminal stands in the way of a restart.
    findRestartBlocker() {
      const count = service.count();
      if (count === 0) return null;
      const label = t('native.update.blocker.terminal.label', { count });
      return {
        id: 'terminal-sessions',
        label,
        detail: t('native.update.blocker.terminal.detail', { count }),
      };
    },
  });

  /** A project that closes takes its terminals along, also one that is only starting. */
  function create({ page }: RequestEvent, request: TerminalCreateRequest): Promise<TerminalSession> {
    return sessions.run(page.id, request.projectContext, async (operation) => {
      // The request names its folder beside its project context. The two must agree, since the
      // texts are followed by the folder of the request while the shell starts in that of the
      // session.
      if (operation.context.rootPath !== request.rootPath) {
        throw codedError('PROJECT_UNAUTHORIZED', 'The terminal belongs to another project.');
      }
      // Not awaited here, so the process can start meanwhile. The service waits for it just before
      // it has the shell created.
      const followed = followChanges(page, request.rootPath);
      // The search is passed as a function, so it begins only after the service has accepted the
      // id of the terminal.
      return service.create(request, operation, () => findAgent(request.launcherId), followed);
    });
  }

  /** What is done in the terminal can be shown in the documents only when their texts are known before. */
  async function followChanges(page: Page, rootPath: string): Promise<void> {
    // A failure ends as a warning: the terminal opens all the same, only without a baseline to
    // compare with.
    const followed = setup.files.editReview.follow(page, rootPath).catch((error: unknown) => {
      console.warn('Unable to initialize edit review baseline:', error);
    });
    // The promise never rejects, not even when the time is up, so slow texts delay a shell by
    // about two seconds at most. The reading itself is not stopped by that.
    await waitAtMost(followed, LONGEST_WAIT_FOR_TEXTS_MS, 'The texts take long to read.').catch(() => {});
  }

  // No launcher and 'shell' both mean a plain shell, for which there is nothing to search. The
  // service uses the same word when it opens the activity.
  async function findAgent(launcherId: string | null = null): Promise<TerminalAgentLaunch | null> {
    return launcherId === null || launcherId === 'shell' ? null : agents.findTerminalAgent(launcherId);
  }

  answerRequests(ipc, terminalBridge, {
    createTerminal: (event, request) => create(event, request as TerminalCreateRequest),
    connectTerminalSession: (event, request) =>
      sessions.run(event.page.id, request.projectContext, async ({ assertCurrent, context }) => {
        // Window and folder are taken from the event and the session, not from the request, so a
        // page cannot reach a terminal of another project by naming it.
        const { host, session } = service.require(event.page.id, context.rootPath, request);
        // Connecting takes time in which the project may close, hence assertCurrent goes along.
        return { ...(await connectPageToHost(runtime, event, host, assertCurrent)), terminal: session };
      }),
  });
}
