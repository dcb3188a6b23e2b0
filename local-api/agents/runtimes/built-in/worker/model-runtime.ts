/*
 * Builds the SDK's model runtimes without touching a disk for models or keys. The bare one has
 * neither, which is enough to open a conversation for reading; the other starts from it and
 * registers the connection as a provider with its models.
 */
import type { ModelRuntime } from '@earendil-works/pi-coding-agent';
import { connectionError } from '#shared/agents/models/connection-error.ts';
import type { ModelConnectionConfiguration } from '#shared/agents/models/model-lease.ts';
import { sdk } from './agent-sdk.ts';

/** Answers may be that long at most, when the SDK counts what still fits. */
const MAX_ANSWER_TOKENS = 4_096;
const FREE = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };

/** Knows of no key and no file with keys. */
export function createMemoryModelRuntime(): Promise<ModelRuntime> {
  // Looking for credentials finds nothing, while changing or deleting them fails.
  const refuse = () => Promise.reject(connectionError('AUTHORITY_REQUIRED'));
  const credentials = {
    read: () => Promise.resolve(undefined),
    list: () => Promise.resolve([]),
    modify: refuse,
    delete: refuse,
  };
  return sdk.ModelRuntime.create({
    credentials,
    modelsPath: null,
    allowModelNetwork: false,
    refreshOnCreate: false,
  });
}

/** The connection is the one provider that can be used. */
export async function createConnectionModelRuntime(
  configuration: ModelConnectionConfiguration,
): Promise<ModelRuntime> {
  const { connectionId, baseUrl, apiKey, models } = configuration;
  const runtime = await createMemoryModelRuntime();
  // A quarter of the context window is left for an answer, up to the maximum: 8,192 tokens give
  // 2,048, while 32,768 would give 8,192 and are cut to 4,096. An unknown window counts as 0, and
  // so does its answer. These numbers serve the SDK's own counting, as `createModelFetch` takes
  // the limit out of each request.
  runtime.registerProvider(connectionId, {
    name: connectionId,
    baseUrl,
    api: 'openai-completions',
    apiKey: 'none',
    models: models.map(({ id, capabilities, contextWindow }) => ({
      id,
      name: id,
      reasoning: false,
      input: capabilities.images === 'supported' ? ['text', 'image'] : ['text'],
      cost: FREE,
      contextWindow: contextWindow ?? 0,
      maxTokens: Math.min(MAX_ANSWER_TOKENS, Math.floor((contextWindow ?? 0) / 4)),
      compat: { supportsDeveloperRole: false, supportsStore: false },
    })),
  });
  // "none" satisfies the SDK where there is no key; `createModelFetch` removes the header made
  // from it when `auth` is "none".
  await runtime.setRuntimeApiKey(connectionId, apiKey ?? 'none');
  return runtime;
}
