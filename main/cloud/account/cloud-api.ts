import { codedError, codeOf, type CodedError } from '#shared/coded-error.ts';
import { describeError } from '#shared/describe-error.ts';
import { fieldsOf, isFields, usableText } from '#shared/fields.ts';

export interface CloudRequest extends Omit<RequestInit, 'redirect'> {
  /** The body of a good answer as it is. */
  readonly responseType?: 'bytes';
}

/** Answers what the service says: its `data`, where it has such a field. */
export type RequestCloudApi = (apiBase: string, apiPath: string, init?: CloudRequest) => Promise<unknown>;

/** Of an answer that refuses. Where none has come, there is no status. */
interface CloudRefusal extends Error {
  readonly status: number;
  readonly code?: string;
}

/** How long the service may be silent, also in the middle of an answer: a large one takes its time on a slow line. */
const SILENCE_MS = 30_000;
/** All files of a very large project. This process holds the answer in memory, and without it nothing goes on. */
const MAX_ANSWER_BYTES = 64 * 2 ** 20;

/** The one way to the cloud service. Follows nobody elsewhere: a redirect would take keys along. */
export async function requestCloudApi(
  apiBase: string,
  apiPath: string,
  { responseType, ...init }: CloudRequest = {},
): Promise<unknown> {
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(), SILENCE_MS);
  const signal = init.signal ? AbortSignal.any([init.signal, silence.signal]) : silence.signal;
  let response: Response;
  let body: Uint8Array;
  try {
    response = await fetch(apiBase + apiPath, { ...init, redirect: 'error', signal });
    body = await readAnswer(response, () => timer.refresh());
  } catch (error) {
    if (codeOf(error) === 'CLOUD_ANSWER_UNREADABLE') throw error;
    const reason = silence.signal.aborted ? 'It has not answered in time.' : describeCause(error);
    throw unreachable(apiBase, reason, error);
  } finally {
    clearTimeout(timer);
  }
  if (response.ok && responseType === 'bytes') return body;

  const payload = parseAnswer(new TextDecoder().decode(body));
  // The page of a hotel's network or a proxy means neither that something is done nor that it is forbidden or gone.
  if (payload === undefined && response.status < 500) {
    throw unreachable(apiBase, 'Something else has answered in its place.');
  }
  if (!response.ok) throw refusal(response.status, payload);
  return isFields(payload) && Object.hasOwn(payload, 'data') ? payload['data'] : payload;
}

/** Whether there may be no way to the service now. The page of a proxy says nothing about other requests. */
export function isUnanswered(error: unknown): boolean {
  return codeOf(error) === 'CLOUD_UNREACHABLE' && (error as Error).cause !== undefined;
}

/** Null unless the service has answered with a failure. */
export function statusOf(error: unknown): number | null {
  const { status }: Partial<CloudRefusal> = Object(error);
  return typeof status === 'number' && Number.isFinite(status) ? status : null;
}

async function readAnswer({ body }: Response, onPart: () => void): Promise<Uint8Array> {
  const parts: Uint8Array[] = [];
  let length = 0;
  for await (const part of body ?? []) {
    onPart();
    parts.push(part);
    length += part.length;
    if (length > MAX_ANSWER_BYTES)
      throw codedError('CLOUD_ANSWER_UNREADABLE', 'The cloud’s answer is too long.');
  }
  return Buffer.concat(parts);
}

/** Undefined for what is no JSON. */
function parseAnswer(text: string): unknown {
  if (text === '') return null;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function unreachable(apiBase: string, reason: string, cause?: unknown): CodedError {
  return codedError('CLOUD_UNREACHABLE', `Unable to reach Cloud API at ${apiBase}. ${reason}`, cause);
}

function refusal(status: number, payload: unknown): CloudRefusal {
  const detail = getCloudApiErrorMessage(payload, 'Cloud request failed.');
  const code = getCloudApiBusinessErrorCode(payload);
  // Callers in other processes read the status from the beginning of the message.
  const error = new Error(`Request failed (${status}): ${detail}`);
  return Object.assign(error, { status, ...(code !== null && { code }) });
}

function getCloudApiErrorMessage(payload: unknown, fallback: string): string {
  const { detail, message, error } = fieldsOf(payload);
  const { message: inner, detail: innermost } = fieldsOf(detail);
  const texts = [detail, inner, innermost, message, error];
  return texts.find((text): text is string => usableText(text) !== null) ?? fallback;
}

function getCloudApiBusinessErrorCode(payload: unknown): string | null {
  const { data, detail } = fieldsOf(payload);
  const codes = [fieldsOf(data)['code'], fieldsOf(detail)['code']].map(usableText);
  return codes.find((code) => code !== null && /^[a-z][\w.-]{0,99}$/i.test(code)) ?? null;
}

/** `fetch` says no more than that it has failed. */
function describeCause(error: unknown): string {
  const { cause } = Object(error) as {
    readonly cause?: { readonly message?: string; readonly code?: string };
  };
  return cause?.message || cause?.code || describeError(error);
}
