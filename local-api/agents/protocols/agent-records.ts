import { agentContractLimits } from '#shared/agents/contract/constants.ts';
import { agentReferenceDisplayName } from '#shared/agents/contract/reference-identity.ts';
import type { AgentReferenceDisplay } from '#shared/agents/contract/references.ts';
import { isFields, type Fields } from '#shared/fields.ts';

/* Reading what agents send, which nobody has checked. */

/** Empty for anything that is no text. */
export function textOf(value: unknown, limit = 32_768): string {
  return typeof value === 'string' ? value.slice(0, limit) : '';
}

export function recordsOf(value: unknown): readonly Fields[] {
  return Array.isArray(value) ? value.filter(isFields) : [];
}

/** Files that went along with a prompt. Most agents keep pictures without their names. */
export function showAttachments(
  files: readonly { readonly mime: string; readonly name?: string }[],
): readonly AgentReferenceDisplay[] {
  return files.slice(0, agentContractLimits.maxReferenceCount).map(({ mime, name }, index) => ({
    id: `attachment-${index + 1}`,
    kind: 'attachment',
    displayName: agentReferenceDisplayName(name || `image.${mime.split('/')[1] || 'png'}`),
    ...(mime !== '' && { mime }),
  }));
}

const MAX_STEPS = 100;

/** Of a plan, or of a list of things to do. */
export function readSteps(entries: unknown): readonly object[] {
  return recordsOf(entries)
    .slice(0, MAX_STEPS)
    .map(({ content, status }) => ({
      step: textOf(content, 4_000),
      status: status === 'completed' || status === 'in_progress' ? status : 'pending',
    }))
    .filter(({ step }) => step !== '');
}
