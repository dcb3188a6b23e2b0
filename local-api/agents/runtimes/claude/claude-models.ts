import type { AgentCommand, AgentMode, AgentModel } from '#shared/agents/contract/runtime.ts';
import { fieldsOf, listOf, type Fields } from '#shared/fields.ts';
import type { Environment } from '../../../programs/process-invocation.ts';
import { recordsOf, textOf } from '../../protocols/agent-records.ts';

/* What Claude Code offers, by what it says of itself when it starts. */

const EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max'];

export const CLAUDE_MODES: readonly AgentMode[] = [
  { id: 'agent', displayName: '', description: '', isDefault: true },
  { id: 'plan', displayName: '', description: '', isDefault: false },
];

/** `applied` is what the user has configured: it stays until another one is chosen. */
export function claudeModels(list: unknown, applied: Fields): AgentModel[] {
  const entries = recordsOf(list)
    .slice(0, 100)
    .filter(({ value }) => textOf(value) !== '');
  const current = textOf(applied['model'], 512);
  const isCurrent = ({ value, resolvedModel }: Fields) => value === current || resolvedModel === current;
  const configured = current !== '' && !entries.some(isCurrent) ? [{ value: current }] : [];
  const all: readonly Fields[] = [...configured, ...entries];
  const preferred = all.find(isCurrent) ?? all[0];
  return all.map((entry) => {
    const { value, displayName, description, supportedEffortLevels: levels } = entry;
    const model = textOf(value, 512);
    const variants = EFFORTS.filter((effort) => listOf(levels).includes(effort));
    const defaultVariant = [applied['effort'], 'high'].find((effort) => variants.includes(textOf(effort)));
    return {
      model,
      displayName: textOf(displayName, 300) || model,
      description: textOf(description, 2_000),
      isDefault: entry === preferred,
      provider: '',
      variants,
      defaultVariant: textOf(defaultVariant) || variants[0] || null,
    };
  });
}

/** Without the one that would begin another conversation behind this one's back. */
export function claudeCommands(list: unknown): AgentCommand[] {
  return recordsOf(list)
    .slice(0, 500)
    .map(({ name, description, argumentHint }) => ({
      name: textOf(name, 160).trim(),
      description: textOf(description, 1_000).trim(),
      argumentHint: textOf(argumentHint, 160).trim(),
    }))
    .filter(({ name }) => name !== '' && name !== 'clear');
}

/** Keys that Anthropic or a gateway accepts from other programs. */
const KEY_SOURCES = ['ANTHROPIC_AUTH_TOKEN', 'apiKeyHelper'];

/** The user's subscription is only for Claude Code itself: here it needs a key, or another provider. */
export function hasUsableKey(about: unknown, environment: Environment): boolean {
  const { apiProvider, apiKeySource, tokenSource } = fieldsOf(about);
  const [provider, source] = [textOf(apiProvider), textOf(apiKeySource)];
  return (
    (source !== '' && source !== 'none') ||
    Boolean(environment['ANTHROPIC_API_KEY']) ||
    KEY_SOURCES.includes(textOf(tokenSource)) ||
    (provider !== '' && provider !== 'firstParty')
  );
}
