import type {
  AgentAccountState,
  AgentCommand,
  AgentInferenceProvider,
  AgentModel,
} from '#shared/agents/contract/runtime.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { recordsOf, textOf } from '../agent-records.ts';

const MAX_MODELS = 500;
const MAX_COMMANDS = 500;
const LEVELS = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'];
const COMMON_LEVELS = LEVELS.slice(0, 5);

/** "provider/model"; null when either is missing. */
export function qualifiedModel(model: unknown): string | null {
  const { provider, id } = fieldsOf(model);
  const names = [textOf(provider).trim().slice(0, 160), textOf(id).trim().slice(0, 300)];
  return names.every(Boolean) ? names.join('/') : null;
}

/** The current model is always among them, however many there are. */
export function normalizePiModels(
  list: unknown,
  state: Fields,
  currentLevels: unknown,
  label: string,
): AgentModel[] {
  const current = qualifiedModel(state['model']);
  const models = recordsOf(list).filter((model) => qualifiedModel(model) !== null);
  const isCurrent = (model: Fields) => qualifiedModel(model) === current;
  const kept = models.filter((model, index) => index < MAX_MODELS || isCurrent(model));
  return kept.map((model) => {
    const name = qualifiedModel(model) ?? '';
    const [providerId = ''] = name.split('/', 1);
    const modelId = name.slice(providerId.length + 1);
    const context = Number(model['contextWindow'] ?? 0);
    const variants =
      model['reasoning'] === true ? levelsOf(model, isCurrent(model) ? currentLevels : []) : [];
    const level = textOf(state['thinkingLevel']).trim();
    const preferred = isCurrent(model) && variants.includes(level) ? level : 'medium';
    return {
      id: name,
      model: name,
      displayName: textOf(model['name']).trim().slice(0, 300) || modelId,
      description: `${providerId} · ${context > 0 ? `${Math.round(context / 1_000)}K context` : `${label} model`}`,
      isDefault: isCurrent(model),
      providerId,
      modelId,
      variants,
      defaultVariant: variants.includes(preferred) ? preferred : (variants[0] ?? null),
      ...(context > 0 && { contextWindow: context }),
    };
  });
}

function levelsOf(model: Fields, currentLevels: unknown): string[] {
  const told: readonly unknown[] = Array.isArray(currentLevels) ? currentLevels : [];
  const known = LEVELS.filter((level) => told.includes(level));
  if (known.length > 0) return known;
  const map = fieldsOf(model['thinkingLevelMap']);
  return [...COMMON_LEVELS, ...['xhigh', 'max'].filter((level) => Object.hasOwn(map, level))];
}

export function normalizePiProviders(
  models: readonly AgentModel[],
  source: string,
): AgentInferenceProvider[] {
  const groups = Map.groupBy(models, ({ providerId = '' }) => providerId);
  return [...groups].map(([id, group]) => ({
    id,
    displayName: id
      .split(/[-_]/)
      .filter(Boolean)
      .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
      .join(' '),
    source,
    defaultModel: (group.find(({ isDefault }) => isDefault) ?? group[0])?.model ?? null,
    modelCount: group.length,
  }));
}

export function normalizePiCommands(list: unknown, source: string): AgentCommand[] {
  return recordsOf(list)
    .slice(0, MAX_COMMANDS)
    .map((command) => ({
      name: textOf(command['name']).trim().slice(0, 160),
      description: textOf(command['description']).trim().slice(0, 1_000),
      source: textOf(command['source']).trim().slice(0, 80) || source,
    }))
    .filter(({ name }) => name !== '');
}

export function piAccountState(
  providers: readonly AgentInferenceProvider[],
  type: string,
  setupMessage: string,
): AgentAccountState {
  if (providers.length === 0) {
    return {
      account: null,
      requiresOpenaiAuth: false,
      requiresRuntimeSetup: true,
      setupReason: 'runtime-setup-required',
      error: setupMessage,
    };
  }
  const planType =
    providers
      .map(({ displayName }) => displayName)
      .join(', ')
      .slice(0, 300) || null;
  return { account: { type, email: null, planType }, requiresOpenaiAuth: false, requiresRuntimeSetup: false };
}
