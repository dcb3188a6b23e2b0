import type { AgentDraftReference, AgentReferenceDisplay } from './references.ts';

/*
 * How a reference is written in a prompt. The page writes it, and the main process, which writes it once more from what
 * it has authorised, refuses a prompt that says something else.
 */

const agentReferenceIdentityLimits = Object.freeze({
  maxWorkspaceRelativePathLength: 4_096,
  maxReferenceLabelLength: 4_096,
});

const MAX_DISPLAY_NAME_LENGTH = 512;

// oxlint-disable-next-line no-control-regex -- these are what it looks for
const CONTROL_CHARACTERS = /[\u0000-\u001f\u007f]/g;
const ABSOLUTE_PATH = /^(?:[/\\]|[a-z]:)/i;

/** The path in its one form, "." for the folder itself; null for one that leads out of the folder. */
export function normalizeAgentWorkspaceRelativePath(value: unknown): string | null {
  if (typeof value !== 'string' || value === '') return null;
  if (value.length > agentReferenceIdentityLimits.maxWorkspaceRelativePathLength) return null;
  if (value.search(CONTROL_CHARACTERS) >= 0 || ABSOLUTE_PATH.test(value)) return null;
  const names = value.replaceAll('\\', '/').split('/');
  if (names.includes('..')) return null;
  return names.filter((name) => name !== '' && name !== '.').join('/') || '.';
}

type NamedReference = (AgentDraftReference | AgentReferenceDisplay) & { readonly name?: string | null };

function agentReferenceMentionLabel(reference: NamedReference): string {
  const name = safeName(reference.displayName ?? reference.name);
  if (reference.kind !== 'workspace-entry') return name;
  const path = normalizeAgentWorkspaceRelativePath(reference.relativePath);
  if (path === null) return name;
  const label = path === '.' ? name : path;
  return reference.workspaceName ? `${label} · ${safeName(reference.workspaceName)}` : label;
}

export function agentReferenceMentionText(reference: NamedReference): string {
  return `@${agentReferenceMentionLabel(reference)}`;
}

/** What a file is called wherever a prompt speaks of it. */
export function agentReferenceDisplayName(fileName: string): string {
  return safeName(fileName).slice(0, MAX_DISPLAY_NAME_LENGTH);
}

function safeName(value: unknown): string {
  const name = typeof value === 'string' ? value.replaceAll(CONTROL_CHARACTERS, ' ').trim() : '';
  return name.slice(0, agentReferenceIdentityLimits.maxReferenceLabelLength) || 'file';
}
