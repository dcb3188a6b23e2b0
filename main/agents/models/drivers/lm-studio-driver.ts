/*
 * Talks to LM Studio through its native model list, which tells more than the compatible one: the
 * type, the capabilities and the context lengths. Recognising a server, listing and loading all
 * read that same address. Listing falls back to the compatible driver when the address doesn't
 * exist, while other errors reach the caller.
 */
import { knownErrorCode } from '#shared/agents/models/connection-error.ts';
import type { ConnectionModel } from '#shared/agents/models/model-connections.ts';
import { fieldsOf, listOf } from '#shared/fields.ts';
import {
  boundedCatalog,
  capability,
  contextLength,
  LOAD_MS,
  modelEntry,
  nativeUrl,
  type ModelDriver,
} from './model-driver.ts';
import { openaiCompatibleDriver } from './openai-compatible-driver.ts';

const MODELS_PATH = '/api/v1/models';
const MAX_NAME_LENGTH = 300;

export const lmStudioDriver: ModelDriver = {
  async isServer(baseUrl, read) {
    const { models } = fieldsOf(await read(nativeUrl(baseUrl, MODELS_PATH)));
    // An empty list passes too, so a server without models is still recognised. One entry without
    // a text key and type is enough to refuse it.
    return Array.isArray(models) && models.map(fieldsOf).every(isEntry);
  },

  async list(connection, read) {
    try {
      const { models } = fieldsOf(await read(nativeUrl(connection.baseUrl, MODELS_PATH)));
      return boundedCatalog(models, readModel);
    } catch (error) {
      // Older releases have only the compatible list.
      if (knownErrorCode(error) !== 'ENDPOINT_NOT_FOUND') throw error;
      return openaiCompatibleDriver.list(connection, read);
    }
  },

  async load(baseUrl, modelId, read) {
    // Null has several causes: the model isn't in the list, or no instance of it tells a valid
    // length. In each case the load is requested.
    const find = async () => {
      const { models } = boundedCatalog(
        fieldsOf(await read(nativeUrl(baseUrl, MODELS_PATH)))['models'],
        readModel,
      );
      return models.find(({ id }) => id === modelId)?.contextWindow ?? null;
    };
    const known = await find();
    // A model that already runs with a known length is not loaded again.
    if (known !== null) return known;
    await read(nativeUrl(baseUrl, `${MODELS_PATH}/load`), { body: { model: modelId }, timeoutMs: LOAD_MS });
    // The answer to the load is not used; the length comes from the list, read anew.
    return find();
  },
};

function isEntry({ key, type }: { readonly key?: unknown; readonly type?: unknown }): boolean {
  return typeof key === 'string' && typeof type === 'string';
}

function readModel(entry: unknown): ConnectionModel | null {
  const model = fieldsOf(entry);
  // Entries of other types become null, which the catalog leaves out.
  if (model['type'] !== 'llm') return null;
  const { key, display_name: name, loaded_instances: loaded } = model;
  const { vision, trained_for_tool_use: tools } = fieldsOf(model['capabilities']);
  // A conversation may get any of the instances.
  const lengths = listOf(loaded)
    .map((instance) => contextLength(fieldsOf(fieldsOf(instance)['config'])['context_length']))
    .filter((length) => length !== null);
  // The smallest length holds for whichever instance answers: with 8192 and 4096 loaded it is
  // 4096. Without any length, Math.min would give Infinity, hence the null. When there is no
  // display name, the id stays as the name.
  return modelEntry(key, {
    ...(typeof name === 'string' && { name: name.slice(0, MAX_NAME_LENGTH) }),
    capabilities: { text: 'supported', tools: capability(tools), images: capability(vision) },
    contextWindow: lengths.length > 0 ? Math.min(...lengths) : null,
    maxContextWindow: contextLength(model['max_context_length']),
  });
}
