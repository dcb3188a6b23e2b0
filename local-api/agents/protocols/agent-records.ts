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
    displayName: agentReferenceDisplayName(name || `image.${mime.split('/')[1] || 'png'}`),
  }));
}

/** What a model thinks stays with it: only that it thinks is told. */
export const THINKING = { kind: 'reasoning', status: 'running' } as const;

/** Names the one plan that a conversation has. */
export const PLAN = 'current-plan';
const MAX_STEPS = 100;

/** Some agents write it with a tool, as a list of things to do. */
export function planOf(entries: unknown) {
  const steps = recordsOf(entries)
    .slice(0, MAX_STEPS)
    .map(({ content, step, status }) => ({
      text: textOf(content ?? step, 4_000),
      isDone: status === 'completed',
    }))
    .filter(({ text }) => text !== '');
  return { kind: 'plan', status: 'running', steps } as const;
}
