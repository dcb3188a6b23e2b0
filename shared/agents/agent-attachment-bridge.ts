import { request } from '../bridge-member.ts';
import type { AgentFailureEnvelope } from './contract/operation-failure.ts';
import type { AgentDraftReference } from './contract/references.ts';
import type { ProjectSessionContext } from '../projects/project-session-contract.ts';

interface AttachmentTarget {
  readonly rootPath: string;
  readonly epoch: string;
  readonly projectContext: ProjectSessionContext;
}

/** A file on disk, or one that was made or pasted in the page. */
export type AttachmentSource =
  | { readonly path: string }
  | { readonly name: string; readonly bytes: Uint8Array };

export interface AgentAttachmentBridge {
  /** Files from disk are named by their paths; what was made or pasted in the page is sent as it is. */
  stageAgentAttachments(
    request: AttachmentTarget & { readonly files: readonly File[] },
  ): Promise<readonly AgentDraftReference[] | AgentFailureEnvelope>;
}

/** The requests behind `stageAgentAttachments`. */
export const agentAttachmentBridge = {
  stage: request<
    AttachmentTarget &
      ({ readonly sourcePaths: readonly string[] } | { readonly sources: readonly AttachmentSource[] }),
    readonly AgentDraftReference[] | AgentFailureEnvelope
  >('agent:reference-stage'),
};
