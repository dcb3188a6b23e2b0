/*
 * Takes the model connection as JSON from a pipe that the parent process has left open, and hands
 * it on only when it is complete and usable. A pipe that fails, stalls or sends too much ends as
 * AUTHORITY_REQUIRED; text that isn't JSON, an empty one included, or a field that doesn't fit
 * ends as INVALID_CONFIGURATION.
 */
import { Socket } from 'node:net';
import { isContextWindow, isKey } from '#shared/agents/models/connection-requests.ts';
import { connectionError } from '#shared/agents/models/connection-error.ts';
import { normalizeModelBaseUrl } from '#shared/agents/models/model-address.ts';
import type { ModelConnectionConfiguration } from '#shared/agents/models/model-lease.ts';
import { modelRoute } from '#shared/agents/models/model-route.ts';
import { CONFIGURATION_DESCRIPTOR } from '../worker-wire.ts';

const MAX_BYTES = 512 * 1024;
const READ_MS = 10_000;

/** The connection that this process may use. What it starts later can't read it again. */
export async function readModelConfiguration(
  descriptor = CONFIGURATION_DESCRIPTOR,
): Promise<ModelConnectionConfiguration> {
  const text = await readPipe(descriptor).catch(() => {
    throw connectionError('AUTHORITY_REQUIRED');
  });
  try {
    return validateModelConfiguration(JSON.parse(text));
  } catch {
    throw connectionError('INVALID_CONFIGURATION');
  }
}

async function readPipe(descriptor: number): Promise<string> {
  const pipe = new Socket({ fd: descriptor, readable: true, writable: false });
  // The time runs for the whole read, not for each chunk. Destroying the pipe with an error makes
  // the loop below throw, which a quiet pipe would never do by itself.
  const timer = setTimeout(() => pipe.destroy(new Error('Nothing came.')), READ_MS).unref();
  try {
    const chunks: Buffer[] = [];
    let size = 0;
    for await (const chunk of pipe as AsyncIterable<Buffer>) {
      size += chunk.length;
      if (size > MAX_BYTES) throw new Error('Too much came.');
      chunks.push(chunk);
    }
    // Decoded only when joined, since a chunk may end in the middle of a character.
    return Buffer.concat(chunks).toString('utf8');
  } finally {
    clearTimeout(timer);
    pipe.destroy();
  }
}

function validateModelConfiguration(value: ModelConnectionConfiguration): ModelConnectionConfiguration {
  const { connectionId, baseUrl, auth, apiKey, selectedModelId, models } = value;
  // The result is dropped: only a throw counts here, for an id that gives no route.
  for (const { id } of models) modelRoute(connectionId, id);
  // The address must already be in its normal form, as nothing is corrected here. An empty list of
  // models fails too, because the selected one isn't in it.
  const isUsable =
    normalizeModelBaseUrl(baseUrl) === baseUrl &&
    (auth === 'none' || (auth === 'bearer' && isKey(apiKey))) &&
    models.every(({ contextWindow }) => isContextWindow(contextWindow)) &&
    models.some(({ id }) => id === selectedModelId);
  if (!isUsable) throw connectionError('INVALID_CONFIGURATION');
  return value;
}
