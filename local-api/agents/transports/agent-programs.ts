/*
 * Starts agent programs in one folder with shared settings and keeps count of those still running.
 * A connection enters the set on its start and leaves it when its exit is reported, so ending them
 * reaches just the living. Terminating leaves room for new starts; disposing forbids them and
 * waits for the ends.
 */
import type { AgentExit } from '../runtimes/agent-adapter.ts';
import type { AgentProgram, AgentRuntime } from '../runtimes/agent-runtime.ts';
import {
  startAgentConnection,
  type AgentConnection,
  type AgentConnectionOptions,
} from './agent-connection.ts';

type Start = Omit<AgentConnectionOptions, 'executablePath' | 'folder' | 'environment' | 'onExit'> & {
  /** Laid over that of the program. */
  readonly environment?: AgentProgram['environment'];
  readonly onExit?: ((exit: AgentExit) => void) | undefined;
};

export type AgentPrograms = ReturnType<typeof createAgentPrograms>;

/** What an adapter starts: a program for its conversation, and short-lived ones that only look. None outlives it. */
export function createAgentPrograms(
  { id, displayName: label }: Pick<AgentRuntime, 'id' | 'displayName'>,
  program: AgentProgram,
  folder: string,
) {
  const { executablePath, argsPrefix = [], environment } = program;
  const running = new Set<AgentConnection>();
  let isDisposed = false;

  function start({ args, environment: own, onExit, ...options }: Start): AgentConnection {
    if (isDisposed) throw new Error(`${label} is closed.`);
    const connection = startAgentConnection({
      ...options,
      executablePath,
      args: [...argsPrefix, ...args],
      folder,
      // By this, hooks and tools know for whom they work.
      environment: { ...environment, ...own, MARROVEK_AGENT_BACKEND: id },
      onExit(exit) {
        // The exit is reported only after an await, so `connection` is already assigned and in the
        // set.
        running.delete(connection);
        onExit?.(exit);
      },
    });
    running.add(connection);
    return connection;
  }

  return {
    start,
    terminate(reason: string): void {
      // False makes this an unexpected exit, which carries the reason as its error. A later
      // dispose does not change that, since the first close wins.
      for (const connection of running) connection.close(reason, false);
    },
    async dispose(): Promise<void> {
      // Set before the wait, or a program started meanwhile would be missing from the copy below
      // and outlive this.
      isDisposed = true;
      const endings = await Promise.allSettled([...running].map(endProgram));
      const failures = endings.filter(({ status }) => status === 'rejected');
      if (failures.length > 0) throw new AggregateError(failures, `${label} processes have not all exited.`);
    },
  };
}

export async function endProgram({
  close,
  closed,
}: Pick<AgentConnection, 'close' | 'closed'>): Promise<void> {
  close('The program is no longer needed.');
  await closed();
}
