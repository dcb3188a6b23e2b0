import type { ProjectSessionContext } from '../projects/project-session-contract.ts';

export interface AgentAttachmentBridge {
  /** Files from disk are named by their paths; what was made or pasted in the page is sent as it is. */
  stageAgentAttachments(request: {
    readonly rootPath: string;
    readonly epoch: string;
    readonly projectContext: ProjectSessionContext;
    readonly files: readonly File[];
  }): Promise<unknown>;
}
