/*
 * Checks the report in which a runtime describes itself, its readiness and what it offers.
 * assertAgentInspection is the way in: it looks at the descriptor, then the readiness, then five
 * lists, and hands the entries to the checks above it or to short rules of its own. The first
 * fault throws and ends the check, so a caller gets either the whole report or an error.
 */
import { AGENT_READINESS_CODES, AGENT_READINESS_CODE_STATUS } from './constants.ts';
import {
  AGENT_READINESS_STATUSES,
  type AgentInferenceProvider,
  type AgentModel,
  type AgentRuntimeInspection,
  type AgentRuntimeReadiness,
} from './runtime.ts';
import {
  assertArray,
  assertRecord,
  assertRuntimeId,
  checkFields,
  enumValue,
  requiredString,
  text,
  unlessMissing,
  unlessNothing,
  type Rule,
} from './validation.ts';

/* Checks of what a runtime reports of itself. Each returns the record as it is. */

const MAX_MODELS_OF_PROVIDER = 500;
/**
 * Counted per warning, not over the list.
 */
const MAX_WARNING_LENGTH = 32_768;

function assertAgentRuntimeReadiness(value: unknown): AgentRuntimeReadiness {
  const label = 'runtime readiness';
  const given = assertRecord(value, label);
  // Reports that name the runtime under provider pass too; provider is read only when runtimeId is
  // null or missing.
  assertRuntimeId(given['runtimeId'] ?? given['provider'], `${label}.runtimeId`);
  const status = enumValue(given['status'], `${label}.status`, AGENT_READINESS_STATUSES);
  const code = enumValue(given['code'], `${label}.code`, AGENT_READINESS_CODES);
  // A code belongs to one status, looked up in the table, so the two cannot contradict each other
  // in a report that passes. Both were checked against their lists before, which makes the lookup
  // by code valid.
  if (AGENT_READINESS_CODE_STATUS[code] !== status) {
    throw new TypeError(`${label}.code ${code} is incompatible with status ${status}.`);
  }
  return value as AgentRuntimeReadiness;
}

function assertAgentModel(value: unknown): AgentModel {
  return checkFields(value, 'Agent model', {
    id: text(512),
    model: text(512),
    displayName: text(512),
    providerId: unlessMissing(text(160)),
    modelId: unlessMissing(text(300)),
  }) as unknown as AgentModel;
}

function assertAgentInferenceProvider(value: unknown): AgentInferenceProvider {
  return checkFields(value, 'Agent inference provider', {
    id: text(160),
    displayName: text(160),
    source: unlessNothing(text(40)),
    defaultModel: unlessNothing(text(512)),
    modelCount: modelCount,
  }) as unknown as AgentInferenceProvider;
}

/**
 * Takes 0 to 500 with both ends: 500 passes, while 501, -1 and 2.5 throw. It is declared below its
 * user, which works because it is read only when a provider is checked, after the module has
 * loaded.
 */
const modelCount: Rule = (value, label) => {
  if (Number.isSafeInteger(value) && (value as number) >= 0 && (value as number) <= MAX_MODELS_OF_PROVIDER) {
    return value;
  }
  throw new TypeError(`${label} must be a bounded non-negative integer.`);
};

export function assertAgentInspection(value: unknown): AgentRuntimeInspection {
  const label = 'Agent inspection';
  const given = assertRecord(value, label);
  // A report may leave the descriptor out. If it is there, just the id and the display name are
  // looked at; the other fields pass on unchecked.
  if (given['runtime'] !== undefined) {
    checkFields(given['runtime'], 'runtime descriptor', { id: assertRuntimeId, displayName: text(160) });
  }
  // The readiness check takes no label, so its errors begin with 'runtime readiness' and not with
  // the label given here.
  unlessNothing(assertAgentRuntimeReadiness)(given['readiness'], label);
  // A list that is null or missing counts as empty for the check, but the empty list is not
  // written back: the returned report still lacks it. The rule gets the entry alone, so an error
  // tells the kind of entry and not its place in the list.
  const each = (name: string, rule: (entry: unknown) => unknown) =>
    assertArray(given[name] ?? [], `${label}.${name}`).forEach((entry) => void rule(entry));
  each('providers', assertAgentInferenceProvider);
  each('models', assertAgentModel);
  each('modes', (mode) => checkFields(mode, 'Agent mode', { id: text(512) }));
  each('commands', (command) => checkFields(command, 'Agent command', { name: text(512) }));
  each('warnings', (warning) => requiredString(warning, 'warning', MAX_WARNING_LENGTH));
  return value as AgentRuntimeInspection;
}
