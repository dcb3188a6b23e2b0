/*
 * Turns the untyped model and command lists that Pi answers with into the shapes an offer carries.
 * Text is trimmed and capped on the way, and entries without a usable name are dropped. The
 * "provider/model" name is the identity used throughout: it finds the current model in the list,
 * and the adapter compares a user's choice with it.
 */
import type { AgentCommand, AgentModel } from '#shared/agents/contract/runtime.ts';
import { fieldsOf, listOf, type Fields } from '#shared/fields.ts';
import { nameOfId, recordsOf, textOf } from '../agent-records.ts';

const MAX_MODELS = 500;
const MAX_COMMANDS = 500;
const LEVELS = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'];
/**
 * The first five, "off" to "high"; the order of LEVELS matters here and in levelsOf.
 */
const COMMON_LEVELS = LEVELS.slice(0, 5);

/** "provider/model"; null when either is missing. */
export function qualifiedModel(model: unknown): string | null {
  const { provider, id } = fieldsOf(model);
  const names = [textOf(provider).trim().slice(0, 160), textOf(id).trim().slice(0, 300)];
  return names.every(Boolean) ? names.join('/') : null;
}

/** The current model is always among them, however many there are. */
export function normalizePiModels(list: unknown, state: Fields, currentLevels: unknown): AgentModel[] {
  const current = qualifiedModel(state['model']);
  const models = recordsOf(list).filter((model) => qualifiedModel(model) !== null);
  const isCurrent = (model: Fields) => qualifiedModel(model) === current;
  // The cap goes by position, so a current model at index 700 is kept as a 501st entry.
  const kept = models.filter((model, index) => index < MAX_MODELS || isCurrent(model));
  return kept.map((model) => {
    const name = qualifiedModel(model) ?? '';
    // Only the first slash divides: "local/team/small" gives the provider "local" and, without a
    // name of its own, the display name "team/small".
    const [provider = ''] = name.split('/', 1);
    const context = Number(model['contextWindow'] ?? 0);
    const variants =
      model['reasoning'] === true ? levelsOf(model, isCurrent(model) ? currentLevels : []) : [];
    const level = textOf(state['thinkingLevel']).trim();
    const preferred = isCurrent(model) && variants.includes(level) ? level : 'medium';
    return {
      model: name,
      displayName: textOf(model['name']).trim().slice(0, 300) || name.slice(provider.length + 1),
      description: context > 0 ? `${provider} · ${Math.round(context / 1_000)}K context` : provider,
      isDefault: isCurrent(model),
      provider: nameOfId(provider),
      variants,
      defaultVariant: variants.includes(preferred) ? preferred : (variants[0] ?? null),
    };
  });
}

/**
 * Filtering LEVELS, not the told list, keeps the fixed order and drops unknown or repeated levels.
 * Without any known level, the model gets the common five, plus "xhigh" or "max" where its map has
 * that key.
 */
function levelsOf(model: Fields, currentLevels: unknown): string[] {
  const told = listOf(currentLevels);
  const known = LEVELS.filter((level) => told.includes(level));
  if (known.length > 0) return known;
  const map = fieldsOf(model['thinkingLevelMap']);
  return [...COMMON_LEVELS, ...['xhigh', 'max'].filter((level) => Object.hasOwn(map, level))];
}

export function normalizePiCommands(list: unknown): AgentCommand[] {
  return recordsOf(list)
    .slice(0, MAX_COMMANDS)
    .map((command) => ({
      name: textOf(command['name']).trim().slice(0, 160),
      description: textOf(command['description']).trim().slice(0, 1_000),
    }))
    .filter(({ name }) => name !== '');
}
