/*
 * Assigns a driver to each kind of connection, and looks for running servers by asking the preset
 * addresses through these drivers. The probes run side by side and without a key.
 */
import {
  MODEL_CONNECTION_PRESETS,
  type ModelConnectionCandidate,
  type ModelConnectionDriver,
} from '#shared/agents/models/model-connections.ts';
import { lmStudioDriver } from './lm-studio-driver.ts';
import type { ModelDriver } from './model-driver.ts';
import { ollamaDriver } from './ollama-driver.ts';
import { openaiCompatibleDriver } from './openai-compatible-driver.ts';
import { readModelServer } from './read-model-server.ts';

export const MODEL_DRIVERS: Readonly<Record<ModelConnectionDriver, ModelDriver>> = {
  ollama: ollamaDriver,
  'lm-studio': lmStudioDriver,
  unsloth: openaiCompatibleDriver,
  'openai-compatible': openaiCompatibleDriver,
};

/** The servers that run on this machine, where they usually do. */
export async function discoverModelServers(): Promise<readonly ModelConnectionCandidate[]> {
  // Nothing aborts this signal; the reader requires one, and its own time limit ends a probe.
  const { signal } = new AbortController();
  const read = (address: string) => readModelServer(address, { apiKey: null, signal });
  const answers = await Promise.all(
    MODEL_CONNECTION_PRESETS.map(async ({ driver, baseUrl }) =>
      MODEL_DRIVERS[driver].isServer?.(baseUrl, read).catch(() => false),
    ),
  );
  // A failed probe is false, and a driver without isServer gives undefined; both drop out, and the
  // order of the presets stays.
  return MODEL_CONNECTION_PRESETS.filter((_, index) => answers[index] === true);
}
