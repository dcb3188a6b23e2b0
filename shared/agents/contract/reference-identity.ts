import type { AgentDraftReference } from './references.ts';

/*
 * How a reference is written in a prompt. The page writes it, and the main process, which writes it once more from what
 * it has authorised, refuses a prompt that says something else.
 */

const MAX_PATH_LENGTH = 4_096;
const MAX_NAME_LENGTH = 512;
// oxlint-disable-next-line no-control-regex -- these are what it looks for
const CONTROL_CHARACTERS = /[\u0000-\u001f\u007f]/g;
const ABSOLUTE_PATH = /^(?:[/\\]|[a-z]:)/i;

/** The path in its one form, "." for the folder itself; null for one that leads out of the folder. */
export function normalizeAgentWorkspaceRelativePath(value: unknown): string | null {
  if (typeof value !== 'string' || value === '' || value.length > MAX_PATH_LENGTH) return null;
  if (value.search(CONTROL_CHARACTERS) >= 0 || ABSOLUTE_PATH.test(value)) return null;
  const names = value.replaceAll('\\', '/').split('/');
  if (names.includes('..')) return null;
  return names.filter((name) => name !== '' && name !== '.').join('/') || '.';
}

export function agentReferenceMentionText(reference: AgentDraftReference): string {
  const { displayName } = reference;
  if (reference.kind !== 'workspace-entry') return `@${displayName}`;
  const path = normalizeAgentWorkspaceRelativePath(reference.relativePath) ?? '.';
  const name = path === '.' ? displayName : path;
  return reference.workspaceName ? `@${name} · ${reference.workspaceName}` : `@${name}`;
}

/** What a file is called wherever a prompt speaks of it. */
export function agentReferenceDisplayName(fileName: string): string {
  return fileName.replaceAll(CONTROL_CHARACTERS, ' ').trim().slice(0, MAX_NAME_LENGTH) || 'file';
}
