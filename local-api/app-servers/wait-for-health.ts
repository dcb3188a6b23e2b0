import http from 'node:http';
import https from 'node:https';
import { setTimeout as delay } from 'node:timers/promises';
import { codeOf } from '#shared/coded-error.ts';
import { describeError } from '#shared/describe-error.ts';

export interface HealthTarget {
  readonly url: string;
  readonly expectStatus: number;
  /** The host by which the windows would show the app. */
  readonly host: string;
}

const HEALTH_TIMEOUT_MS = 60_000;
const HEALTH_POLL_INTERVAL_MS = 300;
/** Grows with each silence: a server that is only slow should not have to answer many at once. */
const FIRST_PATIENCE_MS = 1_200;
/** For a page that runs already. */
const PAGE_MS = 10_000;

/** Many servers answer only to names that they know. */
const UNKNOWN_HOST: readonly number[] = [400, 403, 421];

/**
 * Completes when the server answers as it should, and tells whether it does so under the app's own host. An earlier
 * question stays open while the next one is asked. Fails with the signal's reason when that is aborted.
 */
export async function waitForHealth(target: HealthTarget, signal: AbortSignal): Promise<boolean> {
  const { url, expectStatus, host } = target;
  const ended = new AbortController();
  const anyEnd = AbortSignal.any([signal, ended.signal]);
  const ready = Promise.withResolvers<boolean>();
  let lastError = '';

  async function ask(): Promise<void> {
    try {
      const status = await fetchStatus(url, host, anyEnd);
      if (isReady(status)) return ready.resolve(true);
      if (UNKNOWN_HOST.includes(status) && isReady(await fetchStatus(url, null, anyEnd))) {
        return ready.resolve(false);
      }
      lastError = `Health check returned ${status}.`;
    } catch (error) {
      lastError = describeError(error);
    }
  }

  /** A page that leads on to another one, such as a login, is there, unless the app wants to be asked otherwise. */
  function isReady(status: number): boolean {
    return status === expectStatus || (expectStatus === 200 && status >= 300 && status < 400);
  }

  async function keepAsking(): Promise<never> {
    const end = performance.now() + HEALTH_TIMEOUT_MS;
    let patience = FIRST_PATIENCE_MS;
    while (performance.now() < end) {
      const timer = new AbortController();
      const latest = delay(Math.min(patience, end - performance.now()), 'silent', timer).catch(() => {});
      if ((await Promise.race([ask(), latest])) === 'silent') patience *= 2;
      timer.abort();
      await delay(HEALTH_POLL_INTERVAL_MS, undefined, { signal: anyEnd });
    }
    throw new Error(`App preview did not become ready. ${lastError}`.trim());
  }

  try {
    return await Promise.race([ready.promise, keepAsking()]);
  } catch (error) {
    signal.throwIfAborted();
    throw error;
  } finally {
    ended.abort();
  }
}

/** Whether a page of this machine answers to the app's own host. Fails when nobody is there at all. */
export async function answersToHost(url: string, host: string): Promise<boolean> {
  try {
    const status = await fetchStatus(url, host, AbortSignal.timeout(PAGE_MS));
    return status >= 200 && status < 400;
  } catch (error) {
    if (codeOf(error) !== 'ECONNREFUSED') return false;
    throw new Error(`App preview did not become ready. ${describeError(error)}`, { cause: error });
  }
}

function fetchStatus(url: string, host: string | null, signal: AbortSignal): Promise<number> {
  const { protocol, port } = new URL(url);
  const isSecure = protocol === 'https:';
  const headers = {
    accept: 'text/html, */*;q=0.8', // some servers show their page to nobody else
    'cache-control': 'no-cache',
    ...(host !== null && !isSecure && { host: port === '' ? host : `${host}:${port}` }),
  };
  return new Promise((resolve, reject) => {
    const { get } = isSecure ? https : http;
    // Developers make their own certificates, which only the browser knows. Nothing but the status is read.
    get(url, { signal, headers, rejectUnauthorized: false }, (answer) => {
      answer.destroy();
      resolve(answer.statusCode ?? 0);
    }).on('error', reject);
  });
}
