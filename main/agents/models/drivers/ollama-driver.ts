/*
 * Talks to Ollama through its native interface. A list is put together from the installed models,
 * the running ones, which tell the context length in use, and a separate question about each of
 * the first models for its capabilities and longest context. Only the installed models are
 * essential: when one of the other answers fails, the list has less detail but still appears.
 */
import type { ConnectionModel } from '#shared/agents/models/model-connections.ts';
import { fieldsOf, listOf, type Fields } from '#shared/fields.ts';
import { mapWithLimit } from '#shared/map-with-limit.ts';
import {
  boundedCatalog,
  capability,
  contextLength,
  LOAD_MS,
  modelEntry,
  nativeUrl,
  type ModelDriver,
  type ReadServer,
} from './model-driver.ts';

const DETAILED_MODELS = 16;
const DETAILS_AT_ONCE = 3;
/** For the details of all models together. Without them the list is still of use. */
const DETAILS_MS = 5_000;

export const ollamaDriver: ModelDriver = {
  async isServer(baseUrl, read) {
    const { version } = fieldsOf(await read(nativeUrl(baseUrl, '/api/version')));
    return typeof version === 'string';
  },

  async list({ baseUrl }, read) {
    // A failure of the second request becomes null, and the models then have no current context
    // length. A failure of the first one rejects the whole list.
    const [tags, running] = await Promise.all([
      read(nativeUrl(baseUrl, '/api/tags')),
      read(nativeUrl(baseUrl, '/api/ps')).then(modelsOf, () => null),
    ]);
    const { models, complete } = boundedCatalog(fieldsOf(tags)['models'], (entry) => {
      const { name, model } = fieldsOf(entry);
      const id = name ?? model;
      const instance = running?.find((one) => one['name'] === id || one['model'] === id);
      return modelEntry(id, { contextWindow: contextLength(instance?.['context_length']) });
    });
    // Created once, before the first question, so the time is shared and doesn't start anew for
    // each model.
    const signal = AbortSignal.timeout(DETAILS_MS);
    const detailed = await mapWithLimit(models.slice(0, DETAILED_MODELS), DETAILS_AT_ONCE, (model) =>
      readDetails(model, (address, options) => read(address, { ...options, signal }), baseUrl),
    );
    // Of 20 models, 16 are asked about and the last 4 keep their unknown capabilities.
    return { models: [...detailed, ...models.slice(DETAILED_MODELS)], complete };
  },

  async load(baseUrl, model, read) {
    // Without a prompt, Ollama only loads the model and generates nothing.
    await read(nativeUrl(baseUrl, '/api/generate'), { body: { model }, timeoutMs: LOAD_MS });
    // Here a failure reaches the caller, unlike in the list, since the length is what was asked
    // for.
    const running = modelsOf(await read(nativeUrl(baseUrl, '/api/ps')));
    const instance = running.find((one) => one['name'] === model || one['model'] === model);
    return contextLength(instance?.['context_length']);
  },
};

function modelsOf(answer: unknown): readonly Fields[] {
  const { models } = fieldsOf(answer);
  return listOf(models).map(fieldsOf);
}

async function readDetails(
  model: ConnectionModel,
  read: ReadServer,
  baseUrl: string,
): Promise<ConnectionModel> {
  let details: Fields;
  try {
    details = fieldsOf(await read(nativeUrl(baseUrl, '/api/show'), { body: { model: model.id } }));
  } catch {
    // Also the way out when the shared time is over: the model stays as the list gave it.
    return model;
  }
  const { capabilities } = details;
  // A list that lacks the word means unsupported; no list at all means unknown.
  const can = (name: string) => capability(Array.isArray(capabilities) ? capabilities.includes(name) : null);
  const lengths = Object.entries(fieldsOf(details['model_info']));
  // The name begins with the model's architecture, as in "llama.context_length", so only its end
  // is compared.
  const longest = lengths.find(([name]) => name.endsWith('.context_length'))?.[1];
  return {
    ...model,
    capabilities: { text: can('completion'), tools: can('tools'), images: can('vision') },
    maxContextWindow: contextLength(longest),
  };
}
