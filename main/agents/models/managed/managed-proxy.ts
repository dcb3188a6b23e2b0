/*
 * Serves chat completions on the loopback address and hands them to the cloud through
 * openAgentStream. A request is checked for its origin and key, then its body is read whole and
 * its model compared with the lease, and the cloud's answer is streamed back. Whatever fails
 * before the headers are sent becomes a JSON refusal; after that, the connection is cut. A lease
 * has one request at a time, and its signal ends a running one.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { CloudAuthService } from '../../../cloud/account/cloud-auth-service.ts';
import { listenLocally } from '#local-api/app-servers/listen-locally.ts';
import { parseFields } from '#shared/fields.ts';

/** Who may talk with the models of the account, until the signal ends it. */
export interface ManagedAccess {
  readonly models: ReadonlySet<string>;
  readonly ended: AbortSignal;
}

export interface ManagedProxy {
  readonly baseUrl: string;
  close(): void;
}

interface ManagedProxyOptions {
  readonly openAgentStream: (
    body: string,
    call: { readonly signal: AbortSignal; readonly requestId: string },
  ) => ReturnType<CloudAuthService['openAgentStream']>;
  /** By the key that its holder sends. */
  readonly findAccess: (key: string) => ManagedAccess | null;
}

/**
 * Compared with the whole request target, so a query string is refused too. It has to begin with
 * the path in baseUrl.
 */
const COMPLETIONS_PATH = '/v1/chat/completions';
/** Long conversations with all that an agent has read. */
const MAX_BODY_BYTES = 16 * 1_024 * 1_024;
/** A model may think for a while before its next word. */
const MAX_SILENCE_MS = 210_000;

const REFUSALS = {
  ai_access_denied: [403, 'This Agent connection is not authorized.'],
  ai_session_expired: [401, 'The Agent connection has expired. Reopen the conversation.'],
  ai_request_in_progress: [429, 'An Agent request is already in progress.'],
  ai_request_too_large: [413, 'This conversation is too large. Start a new conversation.'],
  ai_request_invalid: [400, 'The Agent request is not valid JSON.'],
  ai_model_unavailable: [400, 'Select an available Agent model.'],
  ai_connection_interrupted: [503, 'The Agent connection was interrupted. Try again.'],
} as const;

class Refusal extends Error {
  readonly code: keyof typeof REFUSALS;
  constructor(code: keyof typeof REFUSALS) {
    super(code);
    this.code = code;
  }
}

/** Agents talk with the cloud's models through this server, which adds the user's key: they never have it themselves. */
export async function startManagedProxy(options: ManagedProxyOptions): Promise<ManagedProxy> {
  // Compares by identity: findAccess must return the same object for the same key, or two requests
  // could run side by side.
  const busy = new Set<ManagedAccess>();

  async function answer(
    request: IncomingMessage,
    response: ServerResponse,
    requestId: string,
  ): Promise<void> {
    const { method, url, headers } = request;
    // A page in the user's browser can reach this server, too, but it names itself.
    const isAgent = headers.origin === undefined && headers.host === new URL(baseUrl).host;
    if (method !== 'POST' || url !== COMPLETIONS_PATH || !isAgent) throw new Refusal('ai_access_denied');
    const access = options.findAccess((headers.authorization ?? '').replace(/^Bearer /, ''));
    if (!access || access.ended.aborted) throw new Refusal('ai_session_expired');
    // Nothing is awaited between this check and the add, so of two requests arriving together only
    // one gets through.
    if (busy.has(access)) throw new Refusal('ai_request_in_progress');
    busy.add(access);
    const stop = new AbortController();
    // Runs from here on, so a slow body and the wait for the cloud's first chunk count as well.
    // Each chunk starts it anew.
    const silence = setTimeout(() => stop.abort(), MAX_SILENCE_MS);
    // An agent that hangs up thereby ends the request to the cloud. After a complete answer this
    // fires too, with nothing left to stop.
    response.once('close', () => stop.abort());
    try {
      const body = await readBody(request);
      const asked = parseFields(body);
      if (!asked) throw new Refusal('ai_request_invalid');
      if (!access.models.has(String(asked['model']))) throw new Refusal('ai_model_unavailable');
      // Ends the call on silence, when the agent has gone, or with the lease.
      const signal = AbortSignal.any([stop.signal, access.ended]);
      // The body goes on as it was received; the parsed fields serve only for the checks.
      const upstream = await options.openAgentStream(body, { signal, requestId });
      try {
        await passOn(upstream.response, response, requestId, signal, () => silence.refresh());
      } finally {
        upstream.close();
      }
    } finally {
      clearTimeout(silence);
      // Without this the lease would answer 429 to everything after its first request.
      busy.delete(access);
    }
  }

  const server = createServer({ requestTimeout: 220_000, headersTimeout: 10_000 }, (request, response) => {
    const requestId = randomUUID();
    answer(request, response, requestId).catch((error: unknown) => {
      // The status can no longer change, and a proper end would make half an answer look complete.
      if (response.headersSent) return void response.destroy();
      refuse(response, error instanceof Refusal ? error.code : 'ai_connection_interrupted', requestId);
    });
  });
  const port = await listenLocally(server);
  server.unref();
  const baseUrl = `http://127.0.0.1:${port}/v1`;

  return Object.freeze({
    baseUrl,
    close() {
      // This alone takes no new connections but lets running answers go on; the next call cuts
      // those off.
      server.close();
      server.closeAllConnections();
    },
  });
}

async function readBody(request: IncomingMessage): Promise<string> {
  const parts: Buffer[] = [];
  let size = 0;
  for await (const part of request) {
    size += (part as Buffer).length;
    // Counted while it arrives, so an oversized body is not collected to its end. Exactly
    // 16,777,216 bytes still pass.
    if (size > MAX_BODY_BYTES) throw new Refusal('ai_request_too_large');
    parts.push(part as Buffer);
  }
  // Joined before decoding, since a character of several bytes may be split between two parts.
  return Buffer.concat(parts).toString();
}

/** As it comes, and no faster than the agent reads. */
async function passOn(
  { status, headers, body }: Response,
  response: ServerResponse,
  requestId: string,
  signal: AbortSignal,
  onWord: () => void,
): Promise<void> {
  response.writeHead(status, {
    'Content-Type': headers.get('content-type') ?? 'application/json',
    'Cache-Control': 'no-store',
    'X-Request-Id': headers.get('x-request-id') ?? requestId,
  });
  for await (const chunk of body ?? []) {
    // Before the wait for the agent, so an agent that stops reading for 210 seconds is cut off as
    // well.
    onWord();
    // False means that the buffer is full. The signal ends the wait, as drain may never come from
    // an agent that has left.
    if (!response.write(chunk)) await once(response, 'drain', { signal });
  }
  response.end();
}

function refuse(response: ServerResponse, code: keyof typeof REFUSALS, requestId: string): void {
  const [status, text] = REFUSALS[code];
  const error = { code, message: `${text} Reference: ${requestId}`, request_id: requestId };
  response.writeHead(status, {
    'Content-Type': 'application/json',
    'Cache-Control': 'no-store',
    'X-Request-Id': requestId,
  });
  response.end(JSON.stringify({ error }));
}
