import type { DesktopRuntime } from '#runtime/port.ts';
import { codedError } from '#shared/coded-error.ts';
import type { SessionRuntimeFailure } from '#shared/item-hosts/item-execution-bridge.ts';
import type { TerminalAgentLaunch } from '#shared/terminals/terminal-agent-launch.ts';
import type { TerminalCreateRequest, TerminalSession } from '#shared/terminals/terminal-records.ts';
import type { ItemHosts } from '../item-hosts/item-hosts.ts';
import type { Execution } from '../item-hosts/item-lifecycle-supervisor.ts';
import { createUtilityHost, type UtilityHost } from '../item-hosts/utility-host.ts';
import type { ProjectOperation } from '../projects/sessions/project-operation-registry.ts';
import type { AgentActivity } from './activity/agent-activity.ts';

/** Every terminal runs in a process of its own; here is known to whom it belongs. */
export interface TerminalProcessService {
  create(
    request: TerminalCreateRequest,
    operation: ProjectOperation,
    /** What its shell starts first. The search goes on while the process starts. */
    findAgent: () => Promise<TerminalAgentLaunch | null>,
  ): Promise<TerminalSession>;
  /** Fails unless this run of a terminal belongs to this window and project. */
  require(ownerId: number, rootPath: string, instance: UncheckedInstance): RunningTerminal;
  /** Completes when nothing of them runs any more. */
  closeProject(ownerId: number, rootPath: string): Promise<void>;
  closeAll(): Promise<void>;
  count(): number;
}

export interface RunningTerminal {
  readonly execution: Execution;
  readonly host: UtilityHost;
  readonly session: TerminalSession;
}

interface TerminalRecord {
  readonly ownerId: number;
  readonly rootPath: string;
  readonly execution: Execution;
  host: UtilityHost | null;
  /** Null until the shell has started. */
  session: TerminalSession | null;
}

interface UncheckedInstance {
  readonly id?: unknown;
  readonly instanceId?: unknown;
}

interface ServiceOptions {
  readonly runtime: Pick<DesktopRuntime, 'startHost'>;
  /** The program of a terminal's process. */
  readonly module: string;
  readonly appVersion: string;
  readonly hosts: Pick<ItemHosts, 'budget' | 'lifecycle' | 'starts'>;
  readonly activity: Pick<AgentActivity, 'open' | 'close'>;
  readonly onFailure: (ownerId: number, failure: SessionRuntimeFailure) => void;
}

const ID = /^[\w-]{8,80}$/;

export function createTerminalProcessService(options: ServiceOptions): TerminalProcessService {
  const { runtime, module, appVersion, hosts, activity, onFailure } = options;
  const { lifecycle } = hosts;
  /** By the ids of their tabs. */
  const terminals = new Map<string, TerminalRecord>();

  async function create(
    request: TerminalCreateRequest,
    operation: ProjectOperation,
    findAgent: () => Promise<TerminalAgentLaunch | null>,
  ): Promise<TerminalSession> {
    const { id, creationId } = request;
    const { ownerId, projectId, generation, rootPath } = operation.context;
    if (!ID.test(id)) throw codedError('HOST_PAYLOAD', 'Invalid terminal item identity.');
    if (terminals.has(id)) {
      throw codedError('SESSION_DUPLICATE', 'This terminal is already starting or running.');
    }
    const projectContext = { projectId, generation, rootPath };
    const execution = lifecycle.reserve({
      ownerId,
      projectContext,
      kind: 'terminal',
      itemId: id,
      creationId,
    });
    const terminal: TerminalRecord = { ownerId, rootPath, execution, host: null, session: null };
    const release = () => {
      terminals.delete(id);
      activity.close(id);
    };
    terminals.set(id, terminal);
    lifecycle.attach(execution, { release });
    try {
      const starting = hosts.starts.run(async () => {
        lifecycle.assertActive(execution);
        const started = startHost(terminal, projectId);
        terminal.host = started;
        lifecycle.attach(execution, { host: started, release });
        await started.ready;
        return started;
      });
      const [host, launch] = await Promise.all([starting, findAgent()]);
      const place = { terminalSessionId: id, workspaceRoot: rootPath, webContentsId: ownerId };
      const variables = await activity.open(place, request.launcherId ?? 'shell');
      const session = (await host.call('create', [request, rootPath, launch, variables])) as TerminalSession;
      operation.assertCurrent();
      lifecycle.markLive(execution);
      terminal.session = session;
      return session;
    } catch (error) {
      await lifecycle.close(execution).catch(() => {}); // what has not ended stays listed, and can be ended from there
      throw error;
    }
  }

  function startHost(terminal: TerminalRecord, projectId: string): UtilityHost {
    const { ownerId, execution } = terminal;
    return createUtilityHost({
      runtime,
      module,
      identity: { key: execution.summary.executionId, ownerId, projectId, kind: 'terminal' },
      budget: hosts.budget,
      initialize: { appVersion },
      handle: () => activity.close(execution.itemId), // all it says is that the shell has ended
      onEvent: ({ code, message }) => tellFailure(terminal, code, message),
      onExit(expected) {
        lifecycle.observeExit(execution);
        if (!expected) tellFailure(terminal, 'HOST_EXITED', 'The session process exited.');
      },
    });
  }

  function tellFailure({ ownerId, execution, session }: TerminalRecord, code: string, message: string): void {
    const instanceId = session?.instanceId ?? null;
    onFailure(ownerId, { kind: 'terminal', id: execution.itemId, instanceId, code, message });
  }

  function require(
    ownerId: number,
    rootPath: string,
    { id, instanceId }: UncheckedInstance,
  ): RunningTerminal {
    const terminal = terminals.get(String(id));
    const isOwned = terminal?.ownerId === ownerId && terminal.rootPath === rootPath;
    if (!isOwned || !terminal.session || terminal.session.instanceId !== instanceId) {
      const message = 'This terminal instance is no longer owned by this project.';
      throw codedError('SESSION_STALE', message);
    }
    return terminal as RunningTerminal;
  }

  async function closeMatching(matches: (terminal: TerminalRecord) => boolean): Promise<void> {
    const closing = [...terminals.values()]
      .filter(matches)
      .map(({ execution }) => lifecycle.close(execution));
    const outcomes = await Promise.allSettled(closing);
    const failures = outcomes.filter((outcome) => outcome.status === 'rejected');
    if (failures.length === 0) return;
    const reasons = failures.map(({ reason }): unknown => reason);
    throw new AggregateError(reasons, 'Terminal process cleanup is incomplete.');
  }

  return Object.freeze({
    create,
    require,
    closeProject: (ownerId: number, rootPath: string) =>
      closeMatching((terminal) => terminal.ownerId === ownerId && terminal.rootPath === rootPath),
    closeAll: () => closeMatching(() => true),
    count: () => terminals.size,
  });
}
