import { codeOf } from '#shared/coded-error.ts';
import { UUID } from '#shared/fields.ts';
import { isUnanswered, statusOf, type CloudRequest, type RequestCloudApi } from './cloud-api.ts';
import type { CloudRuntimeSession } from './runtime-session.ts';
import { sessionChanged, type OpenSession, type SessionKeeper } from './session-keeper.ts';

/** Requests in the name of the user who is signed in. */
export interface SessionRequests {
  requestSessionApi: RequestCloudApi;
  /** A conversation with a model. Answers whatever comes, also a refusal, with its body still on the way. */
  openAgentStream(
    apiBase: string,
    body: string,
    call: { readonly signal?: AbortSignal; readonly requestId: string },
  ): Promise<{ readonly response: Response; readonly close: () => void }>;
}

/** With a key of their own the service does these once, however often they come. */
const REPEATABLE_WITH_KEY = [
  /^POST \/projects\/$/,
  /^POST \/projects\/[^/]+\/git-credentials$/,
  /^POST \/projects\/[^/]+\/initialization\/abandon$/,
  /^DELETE \/projects\/[^/]+\/git-credentials\/[^/]+$/,
];
/** These only read. */
const REPEATABLE = /^(?:GET|HEAD|OPTIONS) |^POST \/projects\/[^/]+\/repository-context$/;

export function createSessionRequests(
  keeper: SessionKeeper,
  requestCloudApi: RequestCloudApi,
): SessionRequests {
  async function requestSessionApi(
    apiBase: string,
    apiPath: string,
    init: CloudRequest = {},
  ): Promise<unknown> {
    /** Whose request it is, once that is known. It is never sent in the name of somebody else. */
    let userId: string | null = null;

    async function send(): Promise<unknown> {
      init.signal?.throwIfAborted();
      const opened = await keeper.open(apiBase);
      userId ??= opened.session.user_id;
      if (opened.session.user_id !== userId) throw sessionChanged();
      try {
        return await sendWith(opened);
      } catch (error) {
        if (statusOf(error) !== 401) throw error;
        return sendWith({ ...opened, session: await keeper.renew(opened.session) });
      }
    }

    async function sendWith({ session, generation }: OpenSession): Promise<unknown> {
      if (generation.ended.aborted) throw sessionChanged();
      const signals = [generation.ended, ...(init.signal ? [init.signal] : [])];
      try {
        const answer = await requestCloudApi(apiBase, apiPath, {
          ...init,
          headers: withSessionHeaders(init, session.access_token),
          signal: AbortSignal.any(signals),
        });
        if (generation.ended.aborted) throw sessionChanged();
        keeper.noteReached(true);
        return answer;
      } catch (error) {
        if (generation.ended.aborted) throw sessionChanged();
        init.signal?.throwIfAborted();
        if (isUnanswered(error)) keeper.noteReached(false);
        throw error;
      }
    }

    try {
      return await send();
    } catch (error) {
      if (codeOf(error) !== 'SESSION_CHANGED' || !isSafeSessionRetry(apiPath, init)) throw error;
      return send().catch((failure: unknown) => {
        const isGone = ['SIGNED_OUT', 'SESSION_SIGNING_OUT'].includes(codeOf(failure) ?? '');
        throw isGone ? error : failure;
      });
    }
  }

  const openAgentStream: SessionRequests['openAgentStream'] = async (
    apiBase,
    body,
    { signal, requestId },
  ) => {
    signal?.throwIfAborted();
    const { session, generation } = await keeper.open(apiBase);
    const closing = new AbortController();
    const send = ({ access_token }: CloudRuntimeSession) =>
      fetch(`${apiBase}/ai/chat/completions`, {
        method: 'POST',
        redirect: 'error',
        headers: {
          'Content-Type': 'application/json',
          Authorization: `Bearer ${access_token}`,
          'Idempotency-Key': requestId,
          'X-Request-Id': requestId,
        },
        body,
        signal: AbortSignal.any([closing.signal, generation.ended, ...(signal ? [signal] : [])]),
      });
    let response = await send(session);
    if (response.status === 401) {
      // Nothing has begun yet, and no other request would renew the session for this one.
      await response.body?.cancel();
      response = await send(await keeper.renew(session));
    }
    return { response, close: () => closing.abort() };
  };

  return Object.freeze({ requestSessionApi, openAgentStream });
}

/** Whether a request may be sent again although nobody knows what became of the first one. */
function isSafeSessionRetry(apiPath: string, { method = 'GET', headers }: CloudRequest): boolean {
  const call = `${method.toUpperCase()} ${apiPath}`;
  if (REPEATABLE.test(call)) return true;
  const key = new Headers(headers).get('Idempotency-Key') ?? '';
  return UUID.test(key) && REPEATABLE_WITH_KEY.some((pattern) => pattern.test(call));
}

function withSessionHeaders({ headers, body }: CloudRequest, accessToken: string | null): Headers {
  const all = new Headers(headers);
  const isForm = body instanceof FormData; // brings a type with its own boundary
  if (!isForm && !all.has('Content-Type')) all.set('Content-Type', 'application/json');
  all.set('Authorization', `Bearer ${accessToken}`);
  return all;
}
