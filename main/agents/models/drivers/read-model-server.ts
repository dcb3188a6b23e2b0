import { once } from 'node:events';
import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { connectionError, type ModelConnectionErrorCode } from '#shared/agents/models/connection-error.ts';
import { MODEL_CONNECTION_LIMITS } from '#shared/agents/models/model-connections.ts';

interface ServerRequest {
  readonly apiKey: string | null;
  /** Is sent as JSON. Without one, the address is only read. */
  readonly body?: unknown;
  readonly signal: AbortSignal;
}

const REQUEST_MS = 5_000;

/**
 * What a model server answers, as JSON. A failure is a code and never the server's words, which could repeat the key.
 * The key goes to this address alone: no redirect is followed, and no proxy of the environment is used.
 */
export async function readModelServer(address: string, request: ServerRequest): Promise<unknown> {
  const { status, body } = await exchange(address, request);
  const refusal = findRefusal(status);
  if (refusal) throw connectionError(refusal);
  if (body.length > MODEL_CONNECTION_LIMITS.responseBytes) throw connectionError('RESPONSE_TOO_LARGE');
  const text = body.toString('utf8');
  if (request.apiKey !== null && text.includes(request.apiKey)) throw connectionError('INVALID_RESPONSE');
  try {
    return JSON.parse(text);
  } catch {
    throw connectionError('INVALID_RESPONSE');
  }
}

/** Stops reading behind the largest answer that counts. */
async function exchange(
  address: string,
  { apiKey, body, signal }: ServerRequest,
): Promise<{ readonly status: number; readonly body: Buffer }> {
  const timeout = AbortSignal.timeout(REQUEST_MS);
  const { request: open } = address.startsWith('https:') ? https : http;
  const request = open(address, {
    method: body === undefined ? 'GET' : 'POST',
    headers: {
      accept: 'application/json',
      ...(body !== undefined && { 'content-type': 'application/json' }),
      ...(apiKey !== null && { authorization: `Bearer ${apiKey}` }),
    },
    agent: false,
    signal: AbortSignal.any([signal, timeout]),
  });
  request.on('error', () => {}); // it can also fail when nobody waits any longer
  request.end(body === undefined ? undefined : JSON.stringify(body));
  try {
    const [response] = (await once(request, 'response')) as [IncomingMessage];
    const parts: Buffer[] = [];
    let length = 0;
    for await (const part of response as AsyncIterable<Buffer>) {
      parts.push(part);
      length += part.length;
      if (length > MODEL_CONNECTION_LIMITS.responseBytes) break;
    }
    return { status: response.statusCode ?? 0, body: Buffer.concat(parts) };
  } catch {
    if (signal.aborted) throw connectionError('CANCELLED');
    throw connectionError(timeout.aborted ? 'TIMEOUT' : 'NETWORK_ERROR');
  } finally {
    request.destroy();
  }
}

function findRefusal(status: number): ModelConnectionErrorCode | null {
  if (status >= 200 && status < 300) return null;
  if (status === 401 || status === 403) return 'AUTHENTICATION_FAILED';
  if (status === 404) return 'ENDPOINT_NOT_FOUND';
  return status >= 300 && status < 400 ? 'REDIRECT_REJECTED' : 'ENDPOINT_ERROR';
}
