import { randomUUID } from 'node:crypto';
import type {
  AgentHostAnswers,
  AgentHostCalls,
  AgentHostReports,
} from '#local-api/agents/conversation/agent-host-calls.ts';
import type { AgentHistoryPage } from '#local-api/agents/runtimes/agent-history.ts';
import type { DesktopRuntime } from '#runtime/port.ts';
import { codedError } from '#shared/coded-error.ts';
import type { AgentRequestOf } from '#shared/agents/contract/requests.ts';
import type { AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import { BUILT_IN_AGENT } from '#shared/agents/models/model-lease.ts';
import { fieldsOf } from '#shared/fields.ts';
import type { SessionRuntimeFailure } from '#shared/item-hosts/item-execution-bridge.ts';
import type { ItemHosts } from '../../item-hosts/item-hosts.ts';
import type { Execution } from '../../item-hosts/item-lifecycle-supervisor.ts';
import { createUtilityHost, type UtilityHost } from '../../item-hosts/utility-host.ts';
import type { ProjectOperation } from '../../projects/sessions/project-operation-registry.ts';
import type { ModelConnectionService } from '../models/connection-service.ts';
import type { AgentReferences } from '../references/agent-references.ts';
import type { ConversationCatalog } from './conversation-catalog.ts';
import type { KnownPrograms } from './known-programs.ts';
import { createModelAccess } from './model-access.ts';

interface RunningConversation {
  readonly execution: Execution;
  readonly host: UtilityHost;
}

interface ConversationProcess {
  readonly ownerId: number;
  readonly rootPath: string;
  readonly execution: Execution;
  readonly sessionId: string;
  host: UtilityHost | null;
  /** Null until the conversation has begun. */
  instanceId: string | null;
}

type ConversationChoice = Pick<AgentHostCalls['start'][0], 'runtimeId' | 'choices' | 'stored'>;

interface ServiceOptions {
  readonly runtime: Pick<DesktopRuntime, 'startHost'>;
  /** The program of a conversation's process. */
  readonly module: string;
  readonly hosts: Pick<ItemHosts, 'budget' | 'lifecycle' | 'starts'>;
  readonly catalog: ConversationCatalog;
  readonly references: Pick<AgentReferences, 'finish' | 'release'>;
  readonly models: ModelConnectionService;
  readonly programs: KnownPrograms;
  readonly onFailure: (ownerId: number, failure: SessionRuntimeFailure) => void;
}

/** An agent's own start, and all that it remembers of a long conversation. */
const START_MS = 90_000;
const COMPACT_MS = 150_000;
const DISCOVER_MS = 60_000;

/** Every conversation runs in a process of its own; here is known to whom it belongs. */
export function createAgentProcessService(options: ServiceOptions) {
  const { hosts, catalog, references, programs, onFailure } = options;
  const { lifecycle } = hosts;
  /** By their conversations. */
  const running = new Map<string, ConversationProcess>();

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
    const known = running.get(sessionId);
    if (known && !known.host?.exited) {
      if (known.ownerId !== ownerId || known.rootPath !== rootPath || !known.host) {
        throw codedError('SESSION_DUPLICATE', 'This Agent history is already opening.');
      }
      const snapshot = await call(known.host, 'snapshot', []);
      if (!snapshot.display.hasExited) return snapshot;
      shown = snapshot.display;
    }
    // First: its tab can have no other as long as this one counts.
    if (known) await lifecycle.close(known.execution);
    if (!record?.providerSessionId) return null;
    const { providerSessionId, title, createdAt, updatedAt, modelBindingRevision } = record;
    return begin(record.id, request, operation, {
      runtimeId: record.provider,
      choices: {
        model: record.selectedModel,
        effort: record.selectedEffort ?? null,
        mode: record.selectedMode ?? null,
      },
      stored: {
        providerSessionId,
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
    const { ownerId, projectId, generation, rootPath } = operation.context;
    const projectContext = { projectId, generation, rootPath };
    const execution = lifecycle.reserve({ ownerId, projectContext, kind: 'agent', itemId, creationId });
    const process: ConversationProcess = {
      ownerId,
      rootPath,
      execution,
      sessionId,
      host: null,
      instanceId: null,
    };
    running.set(sessionId, process);
    const release = () => {
      if (running.get(sessionId) === process) running.delete(sessionId);
      references.release(sessionId);
    };
    lifecycle.attach(execution, { release });
    try {
      const search = programs.find(start.runtimeId);
      search.catch(() => {}); // told below, when the process is there
      const host = await hosts.starts.run(async () => {
        lifecycle.assertActive(execution);
        const started = startHost(process, projectId, start);
        process.host = started;
        lifecycle.attach(execution, { host: started, release });
        await started.ready;
        return started;
      });
      const request = { ...start, sessionId, program: await search, workspaceRoot: rootPath };
      const snapshot = await call(host, 'start', [request], START_MS);
      operation.assertCurrent();
      lifecycle.markLive(execution);
      process.instanceId = snapshot.session.instanceId;
      return snapshot;
    } catch (error) {
      programs.forget(start.runtimeId);
      if (fieldsOf(error)['code'] === 'CONVERSATION_GONE') catalog.miss(sessionId);
      await lifecycle.close(execution).catch(() => {}); // what has not ended stays listed, and can be ended from there
      throw error;
    }
  }

  /** A process of its own looks into what the agent keeps, and is gone again. */
  async function discover(
    runtimeId: string,
    cursor: string | null,
    { context }: ProjectOperation,
  ): Promise<AgentHistoryPage> {
    const { ownerId, projectId, rootPath } = context;
    const program = await programs.find(runtimeId);
    const identity = { key: randomUUID(), ownerId, projectId, kind: 'agent' } as const;
    const host = await hosts.starts.run(async () => {
      const { runtime, module } = options;
      const { budget } = hosts;
      const unheard = () => {};
      const started = createUtilityHost({
        runtime,
        module,
        identity,
        budget,
        initialize: {},
        onEvent: unheard,
        onExit: unheard,
      });
      await started.ready;
      return started;
    });
    try {
      const request = { runtimeId, cursor, program, workspaceRoot: rootPath };
      return await call(host, 'discover', [request], DISCOVER_MS);
    } finally {
      host.close().catch(() => {});
    }
  }

  function startHost(
    process: ConversationProcess,
    projectId: string,
    { runtimeId, choices, stored }: ConversationChoice,
  ): UtilityHost {
    const { ownerId, execution, rootPath, sessionId } = process;
    const reports: { readonly [Name in keyof AgentHostReports]: (...args: AgentHostReports[Name]) => void } =
      {
        keepRecord(record) {
          if (record.workspaceRoot === rootPath && record.id === sessionId) catalog.keep(record);
        },
        finishReferences: (paths) => references.finish(sessionId, paths),
        releaseReferences: (paths) => references.release(sessionId, paths),
      };
    const models =
      runtimeId === BUILT_IN_AGENT
        ? createModelAccess({
            models: options.models,
            route: choices.model,
            bindingRevision: stored && (stored.modelBindingRevision ?? null),
            endProcess() {
              tellFailure(process, 'MODEL_CONNECTION_CHANGED', 'The model connection was changed.');
              return lifecycle.close(execution);
            },
          })
        : null;
    const calls = { ...reports, ...models?.calls };
    return createUtilityHost({
      runtime: options.runtime,
      module: options.module,
      identity: { key: execution.summary.executionId, ownerId, projectId, kind: 'agent' },
      budget: hosts.budget,
      initialize: {},
      handle(method, args) {
        if (!Object.hasOwn(calls, method)) {
          throw codedError('HOST_METHOD', 'Unauthorized Agent host operation.');
        }
        return (calls as Record<string, (...given: readonly unknown[]) => unknown>)[method]!(...args);
      },
      onEvent: ({ code, message }) => tellFailure(process, code, message),
      onExit(expected) {
        lifecycle.observeExit(execution);
        models?.end();
        if (!expected) tellFailure(process, 'HOST_EXITED', 'The session process exited.');
      },
    });
  }

  function tellFailure(
    { ownerId, sessionId, instanceId }: ConversationProcess,
    code: string,
    message: string,
  ): void {
    onFailure(ownerId, { kind: 'agent', id: sessionId, instanceId, code, message });
  }

  /** Fails unless this life of a conversation belongs to this window and project. */
  function require(
    ownerId: number,
    rootPath: string,
    { sessionId, instanceId }: { readonly sessionId?: unknown; readonly instanceId?: unknown },
  ): RunningConversation {
    const process = running.get(String(sessionId));
    const isOwned = process?.ownerId === ownerId && process.rootPath === rootPath;
    const isSame = instanceId === undefined || process?.instanceId === instanceId;
    if (!isOwned || !isSame || !process.host || process.instanceId === null) {
      throw codedError('SESSION_STALE', 'This Agent instance is no longer owned by this project.');
    }
    return process as RunningConversation;
  }

  async function closeMatching(matches: (process: ConversationProcess) => boolean): Promise<void> {
    const closing = [...running.values()].filter(matches).map(({ execution }) => lifecycle.close(execution));
    const outcomes = await Promise.allSettled(closing);
    await catalog.flush();
    const failures = outcomes.filter((outcome) => outcome.status === 'rejected');
    if (failures.length === 0) return;
    const reasons = failures.map(({ reason }): unknown => reason);
    throw new AggregateError(reasons, 'Agent process cleanup is incomplete.');
  }

  return Object.freeze({
    create,
    resume,
    discover,
    require,
    command: ({ host }: RunningConversation, ...request: AgentHostCalls['command']) =>
      call(host, 'command', request),
    compact: ({ host }: RunningConversation) => call(host, 'compact', [], COMPACT_MS),
    fork: ({ host }: RunningConversation, beforeTurnId: string | null) => call(host, 'fork', [beforeTurnId]),
    close: ({ execution }: RunningConversation) => lifecycle.close(execution),
    isRunning: (sessionId: string) => running.has(sessionId),
    closeProject: (ownerId: number, rootPath: string) =>
      closeMatching((process) => process.ownerId === ownerId && process.rootPath === rootPath),
    closeAll: () => closeMatching(() => true),
    count: () => running.size,
  });
}

function call<Name extends keyof AgentHostCalls>(
  host: UtilityHost,
  name: Name,
  args: AgentHostCalls[Name],
  timeoutMs?: number,
): Promise<AgentHostAnswers[Name]> {
  return host.call(name, args, timeoutMs === undefined ? {} : { timeoutMs }) as Promise<
    AgentHostAnswers[Name]
  >;
}
