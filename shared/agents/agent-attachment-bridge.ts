import { request } from '../bridge-member.ts';
import type { ProjectSessionContext } from '../projects/project-session-contract.ts';
import type { AttachmentSource, AgentDraftReference } from './contract/references.ts';

interface AttachmentTarget {
  readonly epoch: string;
  readonly projectContext: ProjectSessionContext;
}

export interface AgentAttachmentBridge {
  /** Files from disk are named by their paths; what was made or pasted in the page is sent as it is. */
  stageAgentAttachments(
    request: AttachmentTarget & { readonly files: readonly File[] },
  ): Promise<readonly AgentDraftReference[]>;
}

/** The request behind `stageAgentAttachments`. */
export const agentAttachmentBridge = {
  stage: request<
    AttachmentTarget & { readonly sources: readonly AttachmentSource[] },
    readonly AgentDraftReference[]
  >('agent:reference-stage'),
};
