import { randomUUID } from 'node:crypto';
import type { AgentHostCalls, AgentHostReports } from '#local-api/agents/conversation/agent-host-calls.ts';
import { codedError, codeOf } from '#shared/coded-error.ts';
import type { AgentRequestOf } from '#shared/agents/contract/requests.ts';
import type { AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import { BUILT_IN_AGENT } from '#shared/agents/models/model-lease.ts';
import {
  createRunningItems,
  type RunningItem,
  type RunningItemsOptions,
} from '../../item-hosts/running-items.ts';
import type { ProjectOperation } from '../../projects/sessions/project-operation-registry.ts';
import type { ModelConnectionService } from '../models/connection-service.ts';
import type { AgentReferences } from '../references/agent-references.ts';
import type { ConversationCatalog } from './conversation-catalog.ts';
import type { KnownPrograms } from './known-programs.ts';
import { callAgentHost as call } from './call-agent-host.ts';
import { createModelAccess } from './model-access.ts';

type RunningConversation = RunningItem<AgentSessionSnapshot['session']>;

type ConversationChoice = Pick<AgentHostCalls['start'][0], 'runtimeId' | 'choices' | 'stored'>;

interface ServiceOptions extends Pick<
  RunningItemsOptions<AgentSessionSnapshot, AgentSessionSnapshot['session']>,
  'runtime' | 'module' | 'hosts' | 'onFailure'
> {
  readonly appVersion: string;
  readonly catalog: ConversationCatalog;
  readonly references: Pick<AgentReferences, 'finish' | 'release'>;
  readonly models: ModelConnectionService;
  readonly programs: KnownPrograms;
}

/** An agent's own start, in which its user may have to sign in, and all that it remembers of a long conversation. */
const START_MS = 7 * 60_000;
const COMPACT_MS = 150_000;

/** Every conversation runs in a process of its own, and is known by its id. */
export function createAgentProcessService(options: ServiceOptions) {
  const { runtime, module, hosts, catalog, references, programs, onFailure } = options;
  const conversations = createRunningItems<AgentSessionSnapshot, AgentSessionSnapshot['session']>({
    runtime,
    module,
    hosts,
    onFailure,
    kind: 'agent',
    initialize: { appVersion: options.appVersion },
    sessionOf: ({ session }) => session,
  });

  async function create(
    request: AgentRequestOf<'agent:session-create'>,
    operation: ProjectOperation,
  ): Promise<AgentSessionSnapshot> {
    const { runtimeId, model = null } = request;
    return begin(randomUUID(), request, operation, { runtimeId, choices: { model } });
  }

  /** The conversation itself when it still runs. */
  async function resume(
    request: AgentRequestOf<'agent:session-resume'>,
    operation: ProjectOperation,
  ): Promise<AgentSessionSnapshot | null> {
    const { ownerId, rootPath } = operation.context;
    const { sessionId } = request;
    let { shown } = request;
    const record = await catalog.find(sessionId, rootPath);
    const known = conversations.find(sessionId);
    if (known && !known.host?.exited) {
      if (known.ownerId !== ownerId || known.rootPath !== rootPath || !known.host) {
        throw codedError('SESSION_DUPLICATE', 'This Agent history is already opening.');
      }
      const snapshot = await call(known.host, 'snapshot', []);
      if (!snapshot.display.hasExited) return snapshot;
      shown = snapshot.display;
    }
    // First: its tab can have no other as long as this one counts.
    if (known) await conversations.close(known);
    if (!record?.providerSessionId) return null;
    const { providerSessionId, sourceScopeId, title, createdAt, updatedAt, modelBindingRevision } = record;
    return begin(sessionId, request, operation, {
      runtimeId: record.runtimeId,
      choices: {
        model: record.selectedModel,
        effort: record.selectedEffort ?? null,
        mode: record.selectedMode ?? null,
      },
      stored: {
        providerSessionId,
        ...(sourceScopeId !== undefined && { sourceScopeId }),
        title,
        createdAt,
        updatedAt,
        ...(modelBindingRevision && { modelBindingRevision }),
        ...(shown && { shown }),
      },
    });
  }

  async function begin(
    sessionId: string,
    { itemId, creationId }: { readonly itemId: string; readonly creationId: string },
    operation: ProjectOperation,
    start: ConversationChoice,
  ): Promise<AgentSessionSnapshot> {
    const { rootPath } = operation.context;
    const search = programs.find(start.runtimeId);
    search.catch(() => {}); // told below, when the process is there
    const models = start.runtimeId === BUILT_IN_AGENT ? accessModels(sessionId, start) : null;
    const calls = { ...listenTo(sessionId, rootPath), ...models?.calls };
    try {
      return await conversations.start({ id: sessionId, itemId, creationId }, operation, {
        async begin(host) {
          const request = { ...start, sessionId, program: await search, workspaceRoot: rootPath };
          return call(host, 'start', [request], START_MS);
        },
        handle(method, args) {
          if (!Object.hasOwn(calls, method)) {
            throw codedError('HOST_METHOD', 'Unauthorized Agent host operation.');
          }
          return (calls as Record<string, (...given: readonly unknown[]) => unknown>)[method]!(...args);
        },
        onExit: () => models?.end(),
        release: () => references.release(sessionId),
      });
    } catch (error) {
      programs.forget(start.runtimeId);
      if (codeOf(error) === 'CONVERSATION_GONE') catalog.miss(sessionId);
      throw error;
    }
  }

  /** What the process of a conversation tells without being asked. */
  function listenTo(
    sessionId: string,
    rootPath: string,
  ): { readonly [Name in keyof AgentHostReports]: (...args: AgentHostReports[Name]) => void } {
    return {
      keepRecord(record) {
        if (record.workspaceRoot === rootPath && record.sessionId === sessionId) catalog.keep(record);
      },
      finishReferences: (paths) => references.finish(sessionId, paths),
      releaseReferences: (paths) => references.release(sessionId, paths),
    };
  }

  function accessModels(sessionId: string, { choices, stored }: ConversationChoice) {
    return createModelAccess({
      models: options.models,
      route: choices.model,
      bindingRevision: stored && (stored.modelBindingRevision ?? null),
      endProcess: () =>
        conversations.abort(sessionId, 'MODEL_CONNECTION_CHANGED', 'The model connection was changed.'),
    });
  }

  /** What is known of the conversations is on disk then, whatever became of their processes. */
  async function closing(closed: Promise<void>): Promise<void> {
    try {
      await closed;
    } finally {
      await catalog.flush();
    }
  }

  return Object.freeze({
    create,
    resume,
    /** Fails unless this life of a conversation belongs to this window and project. */
    require: (
      ownerId: number,
      rootPath: string,
      { sessionId, instanceId }: { readonly sessionId?: unknown; readonly instanceId?: unknown },
    ) => conversations.require(ownerId, rootPath, { id: sessionId, instanceId }),
    command: ({ host }: RunningConversation, ...request: AgentHostCalls['command']) =>
      call(host, 'command', request),
    compact: ({ host }: RunningConversation) => call(host, 'compact', [], COMPACT_MS),
    fork: ({ host }: RunningConversation, beforeTurnId: string | null) => call(host, 'fork', [beforeTurnId]),
    close: conversations.close,
    isRunning: (sessionId: string) => conversations.find(sessionId) !== null,
    closeProject: (ownerId: number, rootPath: string) =>
      closing(conversations.closeProject(ownerId, rootPath)),
    closeAll: () => closing(conversations.closeAll()),
    count: conversations.count,
  });
}
