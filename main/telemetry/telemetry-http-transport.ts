/*
 * Posts a batch of events as JSON to one fixed endpoint and turns the outcome into a resolved
 * promise or one of two kinds of error. An error with the code TELEMETRY_REFUSED means the batch
 * is lost for good; an error without it means the same batch may be offered again.
 */
import { codedError } from '#shared/coded-error.ts';
import { DESKTOP_TELEMETRY_SCHEMA_VERSION } from '#shared/telemetry/telemetry-contract.ts';
import type { DesktopTelemetryEvent } from './telemetry-event.ts';

/** Completes when the service has taken all events. */
export type SendTelemetry = (events: readonly DesktopTelemetryEvent[], signal: AbortSignal) => Promise<void>;

const TIMEOUT_MS = 10_000;

/** The service has answered that it will never take these events. */
export const TELEMETRY_REFUSED = 'TELEMETRY_REFUSED';

export function createTelemetryHttpTransport(address: string): SendTelemetry {
  const endpoint = new URL('/v1/desktop/events', address).href;

  return async (events, signal) => {
    const answer = await fetch(endpoint, {
      method: 'POST',
      headers: {
        Accept: 'application/json',
        'Content-Type': 'application/json',
        'X-MarroVek-Telemetry-Schema': String(DESKTOP_TELEMETRY_SCHEMA_VERSION),
      },
      body: JSON.stringify({
        schema_version: DESKTOP_TELEMETRY_SCHEMA_VERSION,
        sent_at: new Date().toISOString(),
        events,
      }),
      credentials: 'omit',
      redirect: 'error',
      signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
    }).catch((cause: unknown) => {
      // A network failure, a redirect, the timeout and the caller's own abort all end here without
      // a code, so they count as passing.
      throw new Error('Desktop telemetry transport is unavailable.', { cause });
    });
    answer.body?.cancel().catch(() => {}); // nobody reads it
    const { ok, status } = answer;
    if (ok) return;
    const message = `Desktop telemetry transport returned HTTP ${status}.`;
    // A 503 or 429 gives a plain error and the events stay queued; a 400 gets the code that lets
    // the caller drop them.
    const isPassing = [408, 425, 429].includes(status) || status >= 500;
    throw isPassing ? new Error(message) : codedError(TELEMETRY_REFUSED, message);
  };
}
