import type { AgentMode, AgentModel } from '#shared/agents/contract/runtime.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { nameOfId, recordsOf, textOf } from '../agent-records.ts';

/* What can be chosen in a conversation. Agents tell it as options, and older ones in fields of their own. */

export interface AcpChoice {
  /** The option that is set; null where the older requests do it. */
  readonly configId: string | null;
  readonly currentId: string | null;
  readonly available: readonly { readonly id: string; readonly name: string; readonly description: string }[];
}

export interface AcpConfig {
  readonly models: AcpChoice;
  readonly modes: AcpChoice;
  readonly efforts: AcpChoice;
}

const MAX_LENGTH = 2_000;
const MOST = { models: 500, modes: 100, efforts: 32 };

/** From the answer that opens a conversation, or from a list of options alone. */
export function readAcpConfig(answer: Fields): AcpConfig {
  const options = recordsOf(answer['configOptions']).filter(({ type }) => type === 'select');
  const models = fieldsOf(answer['models']);
  const modes = fieldsOf(answer['modes']);
  return {
    models: choiceOf(findOption(options, 'model'), MOST.models, {
      list: models['availableModels'],
      currentId: models['currentModelId'],
    }),
    modes: choiceOf(findOption(options, 'mode'), MOST.modes, {
      list: modes['availableModes'],
      currentId: modes['currentModeId'],
    }),
    efforts: choiceOf(
      findOption(options, 'thought_level') ?? findOption(options, 'effort'),
      MOST.efforts,
      {},
    ),
  };
}

function findOption(options: readonly Fields[], name: string): Fields | undefined {
  const has = (field: string) => (option: Fields) => text(option[field]).toLowerCase() === name;
  return options.find(has('category')) ?? options.find(has('id'));
}

function choiceOf(
  option: Fields | undefined,
  most: number,
  older: { readonly list?: unknown; readonly currentId?: unknown },
): AcpChoice {
  const entries = option
    ? recordsOf(option['options']).flatMap((entry) =>
        Array.isArray(entry['options']) ? recordsOf(entry['options']) : [entry],
      )
    : recordsOf(older.list);
  const available = entries.map((entry) => {
    const id = text(entry['value']) || text(entry['modelId']) || text(entry['id']);
    return { id, name: text(entry['name']), description: text(entry['description']) };
  });
  const currentId = text(option?.['currentValue']) || text(older.currentId) || null;
  const named = available.filter(({ id }) => id !== '');
  return {
    configId: option ? text(option['id']) : null,
    currentId,
    // The current one is among them, however many there are.
    available: named.filter(({ id }, index) => index < most || id === currentId),
  };
}

function text(value: unknown): string {
  return textOf(value).trim().slice(0, MAX_LENGTH);
}

const USUAL_MODES = ['build', 'agent', 'default'];

/** The wanted one, or its like; null when it is gone. Nobody gets a stronger mode than they have chosen. */
export function findAcpMode({ available, currentId }: AcpChoice, wanted: string): string | null {
  const request = wanted.toLowerCase();
  if (request === '') return currentId ?? available[0]?.id ?? null;
  const exact = available.find(({ id }) => id.toLowerCase() === request);
  if (exact) return exact.id;
  const words = request === 'plan' ? ['plan'] : USUAL_MODES.includes(request) ? USUAL_MODES : [];
  const isLike = ({ id, name }: { id: string; name: string }) =>
    words.some((word) => `${id} ${name}`.toLowerCase().includes(word));
  return available.find(isLike)?.id ?? null;
}

/** At the beginning of a model's id. Those that the user has added have ids such as "custom:lab:model". */
const PROVIDER = /^(?:custom:[^:/]+(?=:.)|[^:/]+(?=[:/].))/su;

export function acpModels({ models, efforts }: AcpConfig, label: string): readonly AgentModel[] {
  const variants = efforts.available.map(({ id }) => id);
  const defaultVariant = variants.find((id) => id === efforts.currentId) ?? variants[0] ?? null;
  return models.available.map(({ id, name, description }, index) => ({
    model: id,
    displayName: name || id,
    description,
    isDefault: isCurrent(models, id, index),
    provider: nameOfId(PROVIDER.exec(id)?.[0] ?? '') || label,
    variants,
    defaultVariant,
  }));
}

export function acpModes({ modes }: AcpConfig): readonly AgentMode[] {
  return modes.available.map(({ id, name, description }, index) => ({
    id,
    displayName: name || nameOfId(id),
    description,
    isDefault: isCurrent(modes, id, index),
  }));
}

function isCurrent({ currentId }: AcpChoice, id: string, index: number): boolean {
  return currentId === null ? index === 0 : id === currentId;
}
