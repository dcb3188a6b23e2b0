import { codedError } from '#shared/coded-error.ts';
import type { TerminalAgentLaunch } from '#shared/terminals/terminal-agent-launch.ts';
import type { TerminalCreateRequest, TerminalSession } from '#shared/terminals/terminal-records.ts';
import {
  createRunningItems,
  type RunningItem,
  type RunningItemsOptions,
} from '../item-hosts/running-items.ts';
import type { ProjectOperation } from '../projects/sessions/project-operation-registry.ts';
import type { AgentActivity } from '../agent-activity/agent-activity.ts';

export type RunningTerminal = RunningItem<TerminalSession>;

interface ServiceOptions extends Pick<
  RunningItemsOptions<TerminalSession, TerminalSession>,
  'runtime' | 'module' | 'hosts' | 'onFailure'
> {
  readonly appVersion: string;
  readonly activity: Pick<AgentActivity, 'open' | 'close'>;
}

const ID = /^[\w-]{8,80}$/;

/** Every terminal runs in a process of its own, and is known by the id of its tab. */
export function createTerminalProcessService({ appVersion, activity, ...options }: ServiceOptions) {
  const terminals = createRunningItems<TerminalSession, TerminalSession>({
    ...options,
    kind: 'terminal',
    initialize: { appVersion },
    sessionOf: (session) => session,
  });

  async function create(
    request: TerminalCreateRequest,
    operation: ProjectOperation,
    /** What its shell starts first. The search goes on while the process starts. */
    findAgent: () => Promise<TerminalAgentLaunch | null>,
    /** What its programs change is told from what was there before. */
    followed: Promise<void>,
  ): Promise<TerminalSession> {
    const { id, creationId, launcherId } = request;
    const { ownerId, rootPath } = operation.context;
    if (!ID.test(id)) throw codedError('HOST_PAYLOAD', 'Invalid terminal item identity.');
    const launch = findAgent();
    launch.catch(() => {}); // told below, when the process is there
    const close = () => activity.close(id);
    return terminals.start({ id, itemId: id, creationId }, operation, {
      async begin(host) {
        const place = { terminalSessionId: id, workspaceRoot: rootPath, webContentsId: ownerId };
        const agent = await launch;
        await followed;
        const variables = await activity.open(place, launcherId ?? 'shell');
        return (await host.call('create', [request, rootPath, agent, variables])) as TerminalSession;
      },
      handle: close, // all it says is that the shell has ended
      release: close,
    });
  }

  const { closeProject, closeAll, count } = terminals;
  return Object.freeze({
    create,
    /** Fails unless this run of a terminal belongs to this window and project. */
    require: (
      ownerId: number,
      rootPath: string,
      { id, instanceId = null }: { readonly id?: unknown; readonly instanceId?: unknown },
    ) => terminals.require(ownerId, rootPath, { id, instanceId }),
    closeProject,
    closeAll,
    count,
  });
}
