import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { findAgentRuntime } from '#local-api/agents/runtimes/agent-runtimes.ts';
import { checkAgentProgram } from '#local-api/agents/runtimes/check-program.ts';
import type { WorkerProgram } from '#local-api/agents/runtimes/built-in/worker-program.ts';
import type { DesktopRuntime, RequestEvent } from '#runtime/port.ts';
import { codedError, codeOf } from '#shared/coded-error.ts';
import { agentAttachmentBridge } from '#shared/agents/agent-attachment-bridge.ts';
import { agentBridge } from '#shared/agents/agent-bridge.ts';
import {
  parseAgentIpcRequest,
  type AgentAnswers,
  type AgentIpcChannel,
  type AgentRequestOf,
  type AgentSessionListItem,
} from '#shared/agents/contract/requests.ts';
import { BUILT_IN_AGENT } from '#shared/agents/models/model-lease.ts';
import { itemExecutionBridge } from '#shared/item-hosts/item-execution-bridge.ts';
import type { ItemHosts } from '../../item-hosts/item-hosts.ts';
import { connectPageToHost } from '../../item-hosts/session-connection.ts';
import type { DesktopLocaleService } from '../../localization/desktop-locale-service.ts';
import { answerRequests, tellPage } from '../../page-bridge.ts';
import type { Projects } from '../../projects/projects.ts';
import type { ProjectOperation } from '../../projects/sessions/project-operation-registry.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { Windows } from '../../windows/windows.ts';
import { agentFailure } from './agent-failure.ts';
import { createAgentProcessService } from './agent-process-service.ts';
import type { InstalledAgents } from '../installed/installed-agents.ts';
import type { ModelConnectionService } from '../models/connection-service.ts';
import { startAgentReferences } from '../references/agent-references.ts';
import { createKnownPrograms } from './known-programs.ts';
import { createAgentStores } from './agent-stores.ts';
import { createConversationCatalog, isListed } from './conversation-catalog.ts';
import { forgetFormerJournal } from './former-journal.ts';
import type { StoredConversation } from './stored-conversation.ts';

interface AgentConversationsSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly userDataPath: string;
  readonly locale: Pick<DesktopLocaleService, 't'>;
  readonly windows: Pick<Windows, 'quitting' | 'getDialogOwnerWindow'>;
  readonly projects: Pick<Projects, 'sessions' | 'authorizeWorkspaceRoot'>;
  readonly hosts: ItemHosts;
  readonly agents: InstalledAgents;
  readonly models: ModelConnectionService;
  readonly builtInAgent: WorkerProgram;
}

interface Asked {
  readonly projectContext?: unknown;
}

/** Conversations with coding agents, in the projects of the user. */
export function startAgentConversations(setup: AgentConversationsSetup): void {
  const { runtime, ipc, userDataPath, windows, projects, hosts, agents, models, builtInAgent } = setup;
  const { t } = setup.locale;
  const { sessions } = projects;
  const catalog = createConversationCatalog(
    path.join(userDataPath, 'agent-runtime/conversations.json'),
    path.join(userDataPath, 'agent-conversations.json'),
  );
  void forgetFormerJournal(userDataPath);
  const references = startAgentReferences(setup);
  const programs = createKnownPrograms(async (runtimeId) =>
    runtimeId === BUILT_IN_AGENT
      ? builtInAgent.find()
      : checkAgentProgram(findAgentRuntime(runtimeId)!, await agents.findRuntimeProgram(runtimeId)),
  );
  const { folders, version: appVersion } = runtime.facts;
  const module = path.join(folders.application, 'out/utility/agent.cjs');
  const stores = createAgentStores({ appVersion, runtime, module, hosts, programs });
  const service = createAgentProcessService({
    appVersion,
    runtime,
    module,
    hosts,
    catalog,
    references,
    models,
    programs,
    onFailure(ownerId, failure) {
      const page = runtime.findPage(ownerId);
      if (page) tellPage(page, itemExecutionBridge.onSessionRuntimeFailure, failure);
    },
  });
  sessions.join({ name: 'agent', endTasks: service.closeProject });
  windows.quitting.join({
    closeAll: service.closeAll,
    findRestartBlocker() {
      const count = service.count();
      if (count === 0) return null;
      const label = t('native.update.blocker.agent.label', { count });
      return { id: 'agent-sessions', label, detail: t('native.update.blocker.agent.detail', { count }) };
    },
  });

  /** What a page sends is checked, and done for as long as its project is open. */
  function answer<Channel extends AgentIpcChannel>(
    channel: Channel,
    act: (
      request: AgentRequestOf<Channel>,
      operation: ProjectOperation,
      event: RequestEvent,
    ) => Promise<AgentAnswers[Channel]>,
  ) {
    return async (event: RequestEvent, given: Asked) => {
      try {
        const request = parseAgentIpcRequest(channel, given);
        return await sessions.run(event.page.id, given.projectContext, (operation) =>
          act(request, operation, event),
        );
      } catch (error) {
        throw agentFailure(error);
      }
    };
  }

  async function endSession(
    sessionId: string,
    { ownerId, rootPath }: ProjectOperation['context'],
  ): Promise<void> {
    if (service.isRunning(sessionId)) await service.close(service.require(ownerId, rootPath, { sessionId }));
  }

  answerRequests(ipc, agentAttachmentBridge, { stage: answer('agent:reference-stage', references.stage) });
  answerRequests(ipc, agentBridge, {
    createAgentSession: answer('agent:session-create', service.create),
    resumeAgentSession: answer('agent:session-resume', service.resume),
    closeAgentSession: answer('agent:session-close', async (request, { context }) => {
      await service.close(service.require(context.ownerId, context.rootPath, request));
    }),
    dispatchAgentCommand: answer('agent:command-dispatch', async (request, operation, event) => {
      const { ownerId, rootPath } = operation.context;
      const conversation = service.require(ownerId, rootPath, request);
      if (request.kind !== 'start' && request.kind !== 'steer') {
        await service.command(conversation, request);
        return;
      }
      const { preparedReferences, release } = await references.prepare(request, operation, event);
      try {
        await service.command(conversation, { ...request, preparedReferences });
      } catch (error) {
        // Without an answer, the agent may be reading them.
        if (codeOf(error) !== 'HOST_DELIVERY_UNKNOWN') release();
        throw error;
      }
    }),
    compactAgentSession: answer('agent:session-compact', async (request, { context }) => {
      await service.compact(service.require(context.ownerId, context.rootPath, request));
    }),
    forkAgentSession: answer('agent:session-fork', async (request, { context }) => {
      const source = service.require(context.ownerId, context.rootPath, request);
      const record = await catalog.find(request.sessionId, context.rootPath);
      if (!record) throw codedError('SESSION_UNSAVED', 'The agent has not stored this conversation yet.');
      const { providerSessionId } = await service.fork(source, request.beforeTurnId ?? null);
      const sessionId = randomUUID();
      const title = t('native.agent.copiedConversation', { title: record.title });
      const now = new Date().toISOString();
      const { availability: _, archivedAt: __, ...kept } = record;
      const copy = { ...kept, sessionId, providerSessionId, title, createdAt: now, updatedAt: now };
      catalog.keep({ ...copy, isConfirmed: true });
      return { sessionId };
    }),
    listAgentSessions: answer('agent:sessions-list', async (request, operation) => {
      const { rootPath } = operation.context;
      const { runtimeId, cursor, includeArchived = false } = request;
      if (runtimeId === undefined) {
        const known = await catalog.list(rootPath, { cursor, includeArchived });
        return { sessions: known.sessions.map(describeSession), nextCursor: known.nextCursor };
      }
      const page = await stores.discover(runtimeId, cursor ?? null, operation);
      const found = await catalog.addFound(runtimeId, rootPath, page);
      const listed = found.filter((record) => isListed(record, includeArchived));
      return { sessions: listed.map(describeSession), nextCursor: page.nextCursor };
    }),
    archiveAgentSession: answer('agent:session-archive', async ({ sessionId, isArchived }, { context }) => {
      await endSession(sessionId, context);
      if (await catalog.find(sessionId, context.rootPath)) catalog.archive(sessionId, isArchived);
    }),
    deleteAgentSession: answer('agent:session-delete', async (request, operation) => {
      const { sessionId, deleteNative = false } = request;
      await endSession(sessionId, operation.context);
      const record = await catalog.find(sessionId, operation.context.rootPath);
      if (!record) return;
      if (deleteNative) await stores.deleteCopy(record, operation); // when that fails, it stays listed
      catalog.remove(sessionId, deleteNative);
    }),
    pickAgentWorkspaceReferences: answer('agent:reference-pick-workspace', references.pick),
    resolveAgentWorkspaceReferences: answer('agent:reference-resolve-workspace', references.resolve),
    revokeAgentAttachments: answer('agent:reference-revoke', references.revoke),
    connectAgentSession: (event, request) =>
      sessions.run(event.page.id, request.projectContext, async ({ assertCurrent, context }) => {
        const { host } = service.require(event.page.id, context.rootPath, request);
        return connectPageToHost(runtime, event, host, assertCurrent);
      }),
  });
}

function describeSession(record: StoredConversation): AgentSessionListItem {
  const { sessionId, runtimeId, title, updatedAt, archivedAt, isDeletable = false } = record;
  return { id: sessionId, runtimeId, title, updatedAt, isArchived: Boolean(archivedAt), isDeletable };
}
