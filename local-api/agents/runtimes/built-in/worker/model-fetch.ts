import { connectionError } from '#shared/agents/models/connection-error.ts';
import type { ModelConnectionConfiguration } from '#shared/agents/models/model-lease.ts';
import { parseFields } from '#shared/fields.ts';
import { secretOf } from '../worker-wire.ts';
import { findBeginning, separateThoughts } from './model-thoughts.ts';

type Fetch = typeof globalThis.fetch;

export const REDACTED = '[redacted]';

/** Nothing but the connection can be reached, whatever the SDK asks for, and the key can't be sent on. */
export function createModelFetch(
  configuration: ModelConnectionConfiguration,
  send: Fetch = globalThis.fetch,
): Fetch {
  const { baseUrl, auth } = configuration;
  const secret = secretOf(configuration);
  const allowed = new URL(`${baseUrl}/`);
  return async (input, init) => {
    const body = withoutAnswerLimit(init?.body);
    const request = new Request(input, { ...init, ...(body && { body }), redirect: 'error' });
    const { origin, pathname } = new URL(request.url);
    if (origin !== allowed.origin || !pathname.startsWith(allowed.pathname)) {
      throw connectionError('ENDPOINT_NOT_ALLOWED');
    }
    if (auth === 'none') request.headers.delete('authorization'); // the SDK insists on some key
    return separateThoughts(redactModelResponse(await send(request), secret));
  };
}

/**
 * The SDK limits each answer to what it guesses to be left, which in a small model is a single word, and cuts longer files
 * in every model. The server knows better.
 */
function withoutAnswerLimit(body: unknown): string | null {
  const fields = typeof body === 'string' ? parseFields(body) : null;
  if (!fields) return null;
  const { max_tokens: _, max_completion_tokens: __, ...rest } = fields;
  return JSON.stringify(rest);
}

/** A server that repeats the key must not get it into a conversation. */
export function redactModelResponse(response: Response, secret: string | null): Response {
  if (secret === null || !response.body) return response;
  const forms = [...new Set([JSON.stringify(secret).slice(1, -1), secret])];
  const decoder = new TextDecoder();
  const encoder = new TextEncoder();
  let pending = '';

  const redactor = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      pending += decoder.decode(chunk, { stream: true });
      pending = forms.reduce((text, form) => text.replaceAll(form, REDACTED), pending);
      const end = findBeginning(pending, forms);
      controller.enqueue(encoder.encode(pending.slice(0, end)));
      pending = pending.slice(end);
    },
    flush(controller) {
      controller.enqueue(encoder.encode(pending + decoder.decode()));
    },
  });
  const headers = new Headers(response.headers);
  for (const name of ['content-length', 'content-encoding']) headers.delete(name); // they are about other bytes
  const { status, statusText } = response;
  return new Response(response.body.pipeThrough(redactor), { status, statusText, headers });
}
