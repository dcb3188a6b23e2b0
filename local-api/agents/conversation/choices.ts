import { codedError } from '#shared/coded-error.ts';
import type { AgentModel, AgentOffer } from '#shared/agents/contract/runtime.ts';
import type { AgentChoices } from '../runtimes/agent-adapter.ts';

/* The model, the effort and the mode of a conversation: what the user has chosen, as long as the agent offers it. */

export interface Choices extends AgentChoices {
  readonly effort: string | null;
  readonly mode: string | null;
}

/** Nobody chooses a model for the user where several providers offer some. */
export function settleChoices(chosen: AgentChoices, { models, modes, capabilities }: AgentOffer): Choices {
  const isOffered = models.some(({ model }) => model === chosen.model);
  // What is only read keeps the name of the model that it had.
  const keepsModel = isOffered || capabilities.readOnly === true;
  const model = keepsModel ? chosen.model : defaultModel(models);
  return {
    model,
    effort: defaultEffort(models, model, chosen.effort ?? null),
    mode: chosen.mode ?? (modes.find(({ isDefault }) => isDefault) ?? modes[0])?.id ?? null,
  };
}

function defaultModel(models: readonly AgentModel[]): string | null {
  const providers = new Set(models.map(({ provider }) => provider));
  const preferred = models.find(({ isDefault }) => isDefault);
  if (providers.size > 1) return preferred?.model ?? null;
  return (preferred ?? models[0])?.model ?? null;
}

function defaultEffort(
  models: readonly AgentModel[],
  model: string | null,
  chosen: string | null,
): string | null {
  const entry = models.find((each) => each.model === model);
  const variants = entry?.variants ?? [];
  const preferred = [chosen, entry?.defaultVariant, 'medium'].find((each) => each && variants.includes(each));
  return preferred ?? variants[0] ?? null;
}

export function requireModel({ model }: Choices, models: readonly AgentModel[]): void {
  if (models.some((each) => each.model === model)) return;
  throw codedError('MODEL_NOT_CHOSEN', 'Choose a model first.');
}
