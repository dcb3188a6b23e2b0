/*
 * Builds the choice of models from what Codex lists and what its configuration names. Hidden
 * models are dropped and the list is cut before the configured model is looked up, so one that
 * fell out is put in front again.
 */
import type { AgentModel } from '#shared/agents/contract/runtime.ts';
import type { Fields } from '#shared/fields.ts';
import { recordsOf, textOf } from '../../protocols/agent-records.ts';

/* What Codex offers. What the user has configured there stays until another one is chosen. */

export function codexModels(answer: Fields, config: Fields): AgentModel[] {
  const configured = textOf(config['model']);
  const effort = textOf(config['model_reasoning_effort']);
  const listed = recordsOf(answer['data'])
    .filter(({ hidden }) => hidden !== true)
    .slice(0, 100);
  // No configured model counts as listed, so that no empty entry is added.
  const isListed = configured === '' || listed.some(({ model, id }) => (model ?? id) === configured);
  const all: readonly Fields[] = isListed ? listed : [{ model: configured }, ...listed];
  return all.flatMap((entry) => {
    const model = textOf(entry['model'] || entry['id']);
    if (model === '') return [];
    const variants = recordsOf(entry['supportedReasoningEfforts']).map((each) =>
      textOf(each['reasoningEffort']),
    );
    // The configured model wins over the one that Codex marks as its default.
    const isDefault = configured === '' ? entry['isDefault'] === true : model === configured;
    // The first that the model supports is taken. With `high` configured, a default of `low` and
    // the variants `low` and `medium`, it is `low`. A model without variants gets null.
    const preferred = [effort, textOf(entry['defaultReasoningEffort']), 'medium'];
    return [
      {
        model,
        displayName: textOf(entry['displayName']) || model,
        description: textOf(entry['description']),
        isDefault,
        provider: '',
        variants,
        defaultVariant: preferred.find((each) => variants.includes(each)) ?? variants[0] ?? null,
      },
    ];
  });
}
