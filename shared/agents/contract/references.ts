import type { Failure } from '../../coded-error.ts';
import { parseWorkspaceResourceReference } from '../../files/workspace-resource-reference.ts';
import { agentContractLimits } from './constants.ts';
import { normalizeAgentWorkspaceRelativePath } from './reference-identity.ts';
import {
  assertRecord,
  choice,
  contractError,
  enumValue,
  listOf,
  nonNegativeInteger,
  readFields,
  requiredOpaqueId,
  requiredString,
  text,
  unlessMissing,
  type Rule,
} from './validation.ts';

/*
 * What a prompt can point at: files and folders of the project, named by their path within it, and attachments, whose
 * bytes the main process holds. The page never knows an outside path or the bytes of an attachment.
 */

export type AgentReferenceStatus = 'resolving' | 'ready' | 'error';

interface DraftReferenceBase {
  readonly id: string;
  readonly displayName: string;
  readonly status: AgentReferenceStatus;
  readonly error?: Failure;
}

export interface AgentWorkspaceEntryReference extends DraftReferenceBase {
  readonly kind: 'workspace-entry';
  readonly entryType: 'file' | 'directory';
  /** The folder that owns the entry, and the entry's path in it; without one the path counts from the session's root. */
  readonly resourceUri?: string;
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

/** A file that went along with a prompt, as the conversation shows it. */
export interface AgentReferenceDisplay {
  readonly id: string;
  readonly kind: 'workspace-file' | 'workspace-directory' | 'attachment';
  readonly displayName: string;
  /** Where it lies in its folder of the project; an attachment lies nowhere. */
  readonly relativePath?: string;
  /** Of the folder, where that is not the one of the conversation. */
  readonly workspaceName?: string;
  readonly mime?: string;
}

interface SentReference extends Omit<AgentReferenceDisplay, 'kind'> {
  readonly kind: AgentDraftReference['kind'];
  readonly entryType?: 'file' | 'directory';
}

export function showReference(reference: SentReference): AgentReferenceDisplay {
  const { id, kind, entryType = 'file', displayName, relativePath, workspaceName, mime } = reference;
  return {
    id,
    kind: kind === 'staged-attachment' ? 'attachment' : `workspace-${entryType}`,
    displayName,
    ...(relativePath !== undefined && { relativePath }),
    ...(workspaceName !== undefined && { workspaceName }),
    ...(mime && { mime }),
  };
}

/** A file that becomes an attachment: one on disk, or one that was made or pasted in the page. */
export type AttachmentSource =
  | { readonly path: string }
  | { readonly name: string; readonly bytes: Uint8Array };

const { maxPathLength, maxReferenceCount, maxTotalReferenceBytes } = agentContractLimits;

/** A new record of a reference's known fields. One that is still being read in is refused. */
export function readReadyReference(value: unknown, label: string): AgentDraftReference {
  const given = assertRecord(value, label);
  const kind = enumValue(given['kind'], `${label}.kind`, ['workspace-entry', 'staged-attachment']);
  if (given['status'] !== 'ready') throw contractError(`${label}.status`, 'must be ready before submission');
  const common = {
    id: requiredOpaqueId,
    kind: () => kind,
    displayName: text(512),
    status: () => 'ready' as const,
  };
  if (kind === 'staged-attachment') {
    return readFields(given, label, {
      ...common,
      token: requiredOpaqueId,
      mime: text(160),
      size: nonNegativeInteger,
    }) as AgentDraftReference;
  }
  const relativePath = normalizeAgentWorkspaceRelativePath(given['relativePath']);
  if (relativePath === null) throw contractError(`${label}.relativePath`, 'must remain workspace-relative');
  const resourceUri = unlessMissing(text(16_384))(given['resourceUri'], `${label}.resourceUri`);
  if (resourceUri && parseWorkspaceResourceReference(resourceUri).relativePath !== relativePath) {
    throw contractError(`${label}.resourceUri`, 'must match the relative path');
  }
  return readFields(given, label, {
    ...common,
    entryType: choice(['file', 'directory']),
    relativePath: () => relativePath,
    resourceUri: () => resourceUri,
    workspaceName: unlessMissing(text(512)),
    mime: unlessMissing(text(160)),
    size: unlessMissing(nonNegativeInteger),
  }) as AgentDraftReference;
}

export const readAttachmentSources: Rule<AttachmentSource[]> = (value, label) => {
  let inlineBytes = 0;
  return listOf((entry, at) => {
    const source = readAttachmentSource(entry, at);
    inlineBytes += 'bytes' in source ? source.bytes.byteLength : 0;
    if (inlineBytes <= maxTotalReferenceBytes) return source;
    throw contractError(at, 'exceeds the 25 MB inline byte limit');
  }, maxReferenceCount)(value, label);
};

// oxlint-disable-next-line no-control-regex -- these are what it looks for
const NOT_IN_FILE_NAMES = /[/\\\u0000-\u001f\u007f]/;

function readAttachmentSource(value: unknown, label: string): AttachmentSource {
  const { path, name, bytes } = assertRecord(value, label);
  if (path !== undefined) {
    // Blanks around a path belong to the file's name.
    return { path: requiredString(path, `${label}.path`, maxPathLength, { preserveWhitespace: true }) };
  }
  const fileName = requiredString(name, `${label}.name`, 512);
  if (NOT_IN_FILE_NAMES.test(fileName)) throw contractError(label, 'has an invalid file name');
  if (!(bytes instanceof Uint8Array) || bytes.byteLength === 0) {
    throw contractError(label, 'requires non-empty bytes');
  }
  return { name: fileName, bytes };
}
