import { randomUUID } from 'node:crypto';
import { agentContractLimits } from '#shared/agents/contract/constants.ts';
import { agentReferenceDisplayName } from '#shared/agents/contract/reference-identity.ts';
import type { AgentPlanStep, AgentUsage } from '#shared/agents/contract/display.ts';
import type { AgentReferenceDisplay } from '#shared/agents/contract/references.ts';
import { isOpaqueId } from '#shared/agents/contract/validation.ts';
import { isFields, listOf, type Fields } from '#shared/fields.ts';

/* Reading what agents send, which nobody has checked. */

/** Empty for anything that is no text. */
export function textOf(value: unknown, limit = 32_768): string {
  return typeof value === 'string' ? value.slice(0, limit) : '';
}

export function recordsOf(value: unknown): readonly Fields[] {
  return listOf(value).filter(isFields);
}

/** Agents' names for their calls may hold any sign; ours may not. */
export function createCallIds(): (name: unknown) => string {
  const known = new Map<string, string>();
  return (given) => {
    const name = textOf(given) || `unnamed:${known.size + 1}`;
    const id = known.get(name) ?? (isOpaqueId(name) ? name : `tool:${randomUUID()}`);
    known.set(name, id);
    return id;
  };
}

/** What has no name, by its id: "Google Vertex" for "google-vertex". */
export function nameOfId(id: string): string {
  const words = id.replaceAll(/[-_.]+/g, ' ').trim();
  return words.replaceAll(/\b\w/g, (letter) => letter.toUpperCase());
}

/** Files that went along with a prompt. Most agents keep pictures without their names. */
export function showAttachments(
  files: readonly { readonly mime: string; readonly name?: string }[],
): readonly AgentReferenceDisplay[] {
  return files.slice(0, agentContractLimits.maxReferenceCount).map(({ mime, name }, index) => ({
    id: `attachment-${index + 1}`,
    kind: 'attachment' as const,
    displayName: agentReferenceDisplayName(name || `image.${mime.split('/')[1] || 'png'}`),
    ...(mime !== '' && { mime }),
  }));
}

/** The how manieth time it tries, and how often it will. */
export function attemptOf(attempt: unknown, maxAttempts: unknown) {
  const count = (value: unknown) => (Number.isSafeInteger(value) && Number(value) > 0 ? Number(value) : null);
  return { attempt: count(attempt), maxAttempts: count(maxAttempts) };
}

/** Whatever an agent has counted. Nothing is what they say when they do not know: of a price, too. */
export function usageOf(told: { readonly [Name in keyof AgentUsage]: unknown }): AgentUsage {
  const counts = Object.entries(told).filter(([, count]) => Number.isFinite(count) && Number(count) > 0);
  return Object.fromEntries(counts);
}

/** What a model thinks stays with it: only that it thinks is told. */
export const THINKING = { kind: 'reasoning', status: 'running' } as const;

/** Names the one plan that a conversation has. */
export const PLAN = 'current-plan';
const MAX_STEPS = 100;

function stepStatus(status: unknown): AgentPlanStep['status'] {
  if (status === 'completed') return status;
  return status === 'in_progress' || status === 'inProgress' ? 'running' : 'pending';
}

/** Some agents write it with a tool, as a list of things to do. */
export function planOf(entries: unknown) {
  const steps = recordsOf(entries)
    .slice(0, MAX_STEPS)
    .map(({ content, step, status }) => ({
      text: textOf(content ?? step, 4_000),
      status: stepStatus(status),
    }))
    .filter(({ text }) => text !== '');
  return { kind: 'plan', status: 'running', steps } as const;
}
