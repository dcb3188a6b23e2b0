import { once } from 'node:events';
import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { codeOf } from '#shared/coded-error.ts';
import { connectionError, type ModelConnectionErrorCode } from '#shared/agents/models/connection-error.ts';
import { MODEL_CONNECTION_LIMITS } from '#shared/agents/models/model-connections.ts';
import { findServerRoute, type ReadEnvironment } from './server-route.ts';

interface ServerRequest {
  readonly apiKey: string | null;
  /** Is sent as JSON. Without one, the address is only read. */
  readonly body?: unknown;
  readonly signal: AbortSignal;
  readonly timeoutMs?: number;
  readonly readEnvironment?: ReadEnvironment;
}

const REQUEST_MS = 5_000;
const CERTIFICATE = /CERT|ISSUER|SIGNATURE/u;

/**
 * What a model server answers, as JSON. A failure is a code and never the server's words, which could repeat the key.
 * The key goes to this address alone: no redirect is followed, and a proxy cannot read it.
 */
export async function readModelServer(address: string, request: ServerRequest): Promise<unknown> {
  const { status, body } = await exchange(address, request);
  const refusal = findRefusal(status);
  if (refusal) throw connectionError(refusal);
  if (body.length > MODEL_CONNECTION_LIMITS.responseBytes) throw connectionError('RESPONSE_TOO_LARGE');
  const text = body.toString('utf8');
  if (request.apiKey !== null && repeats(text, request.apiKey)) throw connectionError('INVALID_RESPONSE');
  try {
    return JSON.parse(text);
  } catch {
    throw connectionError('INVALID_RESPONSE');
  }
}

/** Within JSON, a quotation mark or a backslash of the key is written otherwise. */
function repeats(text: string, key: string): boolean {
  return text.includes(key) || text.includes(JSON.stringify(key).slice(1, -1));
}

/** Stops reading behind the largest answer that counts. */
async function exchange(
  address: string,
  { apiKey, body, signal, timeoutMs = REQUEST_MS, readEnvironment = async () => process.env }: ServerRequest,
): Promise<{ readonly status: number; readonly body: Buffer }> {
  const route = await findServerRoute(address, readEnvironment);
  const timeout = AbortSignal.timeout(timeoutMs);
  const { request: open } = address.startsWith('https:') ? https : http;
  const request = open(address, {
    ...route,
    method: body === undefined ? 'GET' : 'POST',
    headers: {
      accept: 'application/json',
      ...(body !== undefined && { 'content-type': 'application/json' }),
      ...(apiKey !== null && { authorization: `Bearer ${apiKey}` }),
    },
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
  } catch (error) {
    if (signal.aborted) throw connectionError('CANCELLED');
    if (timeout.aborted) throw connectionError('TIMEOUT');
    const isUntrusted = CERTIFICATE.test(codeOf(error) ?? '');
    throw connectionError(isUntrusted ? 'CERTIFICATE_REFUSED' : 'NETWORK_ERROR');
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
