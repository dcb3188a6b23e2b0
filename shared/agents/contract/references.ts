/*
 * What a prompt can point at: files and folders of the project, named by their path within it, and attachments, whose
 * bytes the main process holds. The page never knows an outside path or the bytes of an attachment.
 */

export type AgentReferenceStatus = 'resolving' | 'ready' | 'error';

export interface AgentReferenceError {
  readonly code: string;
  readonly message: string;
  readonly stage?: string;
  readonly retryable?: boolean;
}

interface DraftReferenceBase {
  readonly id: string;
  readonly displayName: string;
  readonly status: AgentReferenceStatus;
  readonly error?: AgentReferenceError;
}

export interface AgentWorkspaceEntryReference extends DraftReferenceBase {
  readonly kind: 'workspace-entry';
  readonly entryType: 'file' | 'directory';
  /** The folder that owns the entry, and the entry's path in it; without one the path counts from the session's root. */
  readonly resourceUri?: string;
  readonly workspaceFolderId?: string;
  /** Tells it apart from an entry of another folder. */
  readonly workspaceName?: string;
  /** With "/"; "." for the folder itself. */
  readonly relativePath: string;
  readonly mime?: string;
  readonly size?: number;
}

export interface AgentStagedAttachmentReference extends DraftReferenceBase {
  readonly kind: 'staged-attachment';
  /** What the main process calls the bytes; there is none while they are still read. */
  readonly token?: string;
  readonly mime: string;
  readonly size: number;
}

export type AgentDraftReference = AgentWorkspaceEntryReference | AgentStagedAttachmentReference;

/** A reference in the words of a prompt: offsets in UTF-16 units, `end` behind the last one. */
export interface AgentPromptReferenceMention {
  readonly referenceId: string;
  readonly start: number;
  readonly end: number;
}

/** How a transcript shows a reference. */
export interface AgentReferenceDisplay {
  readonly id: string;
  readonly kind: 'workspace-file' | 'workspace-directory' | 'attachment';
  readonly displayName: string;
  readonly relativePath?: string;
  readonly workspaceName?: string;
  readonly mime?: string;
  readonly size?: number;
}
