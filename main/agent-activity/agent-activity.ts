import { homedir } from 'node:os';
import path from 'node:path';
import type { DesktopRuntime } from '#runtime/port.ts';
import { agentActivityBridge } from '#shared/agent-activity/agent-activity-bridge.ts';
import { HOOK_VARIABLES, parseHookFrame } from '#shared/agent-activity/hook-frame.ts';
import { answerRequests, tellPage } from '../page-bridge.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import { createHookBridge } from './hooks/hook-bridge.ts';
import { createHookRegistration } from './hooks/hook-registration.ts';
import { createAgentActivityService, type ActivitySession } from './agent-activity-service.ts';
import { createHookIngestServer } from './hook-ingest-server.ts';
import { createHookSessionAuth } from './hook-session-auth.ts';

interface AgentActivitySetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly userDataPath: string;
}

/** Lets the agents in terminals tell which files they are at. */
export interface AgentActivity {
  /**
   * Answers the variables that the terminal needs for it: none when no agent reports, and when it fails, since that
   * must not keep a terminal from starting. `launcherId` names the agent that it starts with, or "shell".
   */
  open(session: ActivitySession, launcherId: string): Promise<Readonly<Record<string, string>>>;
  /** Nothing runs in the terminal any more. */
  close(terminalSessionId: string): void;
  /** Goes on with the next terminal that is opened. */
  closeAll(): Promise<void>;
}

/**
 * The way of a report:
 *
 *     agent ──> its hook ──> ingest server ──> token checked ──> service: which file of the project ──> page
 */
export function startAgentActivity({ runtime, ipc, userDataPath }: AgentActivitySetup): AgentActivity {
  const subscribers = new Set<number>();
  const auth = createHookSessionAuth();
  const registration = createHookRegistration(createHookBridge(runtime.facts, userDataPath), homedir());
  const service = createAgentActivityService((pageId, event) => {
    const page = runtime.findPage(pageId);
    if (page && subscribers.has(pageId)) tellPage(page, agentActivityBridge.onAgentActivityEvent, event);
  });
  const server = createHookIngestServer(path.join(userDataPath, 'agent-activity/runtime'), (text) => {
    const frame = parseHookFrame(text);
    const session = frame && auth.verify(frame);
    if (!session) return;
    service.take(session, frame.providerId, frame.payload).catch((error: unknown) => {
      console.warn('Agent activity envelope was dropped:', error);
    });
  });

  answerRequests(ipc, agentActivityBridge, {
    subscribeAgentActivity({ page }) {
      if (!subscribers.has(page.id)) page.on('destroyed', () => subscribers.delete(page.id));
      subscribers.add(page.id);
      return service.listForWindow(page.id);
    },
    getAgentActivityEnrollment: registration.getSnapshot,
    async setAgentActivityEnrollment(_event, { providerId, enabled }) {
      if (typeof providerId !== 'string' || typeof enabled !== 'boolean') {
        throw new TypeError('Invalid Agent activity enrollment request.');
      }
      await registration.setEnabled(providerId, enabled);
    },
  });

  async function open(
    session: ActivitySession,
    launcherId: string,
  ): Promise<Readonly<Record<string, string>>> {
    const providerId = launcherId === 'shell' ? null : launcherId;
    try {
      if (!(await registration.isEnabled(providerId))) return {};
      const endpoint = await server.start();
      return {
        [HOOK_VARIABLES.endpoint]: endpoint,
        [HOOK_VARIABLES.token]: auth.issue(session, providerId),
        ...(providerId !== null && { [HOOK_VARIABLES.provider]: providerId }),
        [HOOK_VARIABLES.terminal]: session.terminalSessionId,
      };
    } catch (error) {
      console.warn('Agent activity preparation failed; launching without file presence:', error);
      return {};
    }
  }

  return Object.freeze({
    open,
    close(terminalSessionId: string) {
      const session = auth.revoke(terminalSessionId);
      if (session) service.endSession(session);
    },
    closeAll: server.close,
  });
}
