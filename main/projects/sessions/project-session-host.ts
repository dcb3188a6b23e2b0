import type { Page } from '#runtime/port.ts';
import { createProjectSessionService, type ProjectSessionService } from './project-session-service.ts';

/** Runs something for projects: agents or terminals. */
interface SessionRuntime {
  /** Completes when nothing runs any more for that folder of the window. */
  closeSessionsForWorkspaceRoot(ownerId: number, rootPath: string): Promise<unknown>;
}

/** The project sessions, with everybody who has to let go of a project before it is closed. */
export function createProjectSessionHost(dependencies: {
  readonly agentService?: SessionRuntime;
  readonly terminalService?: SessionRuntime;
  getSender(ownerId: number): Page | null;
  /** Ends what the window's documents need: watches, file addresses, previews. */
  closeProjectServices(ownerId: number, rootPath: string): Promise<unknown>;
}): ProjectSessionService {
  const { agentService, terminalService, getSender, closeProjectServices } = dependencies;
  const participantOf = (name: string, runtime: SessionRuntime | undefined) =>
    runtime ? [{ name, closeProject: runtime.closeSessionsForWorkspaceRoot }] : [];
  return createProjectSessionService({
    participants: {
      tasks: [...participantOf('agent', agentService), ...participantOf('terminal', terminalService)],
      files: [{ name: 'workspace', closeProject: closeProjectServices }],
    },
    getSender,
  });
}
