import { randomUUID } from 'node:crypto';
import type { Page, Wire } from '#runtime/port.ts';
import {
  DOCUMENT_SESSION_FLUSH_REQUEST_CHANNEL,
  DOCUMENT_SESSION_FLUSH_RESULT_CHANNEL,
  type DocumentFlushReason,
} from '#shared/documents/document-session-channels.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';

export type FlushResult =
  | { readonly ok: true; readonly kind: null; readonly error: null; readonly requestId: string | null }
  | {
      readonly ok: false;
      readonly kind: 'persistence-failed' | 'cancelled' | 'timeout' | 'renderer-unavailable';
      readonly error: string;
      /** Null when no request reached the page. */
      readonly requestId: string | null;
    };

type Outcome = { ok: true } | { ok: false; kind: Exclude<FlushResult['kind'], null>; error: string };

export interface DocumentFlushes {
  /** Asks the page to save every open document; never fails. */
  request(page: Page, reason: DocumentFlushReason, signal?: AbortSignal): Promise<FlushResult>;
  /** The page can no longer answer. */
  abandon(page: Page, error: string): void;
  registerIpc(ipc: Pick<TrustedIpcMain, 'on'>): void;
}

export const DEFAULT_TIMEOUT_MS = 12_000;
const MAX_ERROR_LENGTH = 500;

/** The handshake in which a page saves its documents: one request, settled exactly once by whatever comes first. */
export function createDocumentFlushes(timeoutMs: number): DocumentFlushes {
  const pending = new Map<string, { pageId: number; settle(outcome: Outcome): void }>();

  function request(page: Page, reason: DocumentFlushReason, signal?: AbortSignal): Promise<FlushResult> {
    const requestId = randomUUID();
    return new Promise((resolve) => {
      const settle = (outcome: Outcome) => {
        if (!pending.delete(requestId)) return;
        clearTimeout(timer);
        signal?.removeEventListener('abort', cancel);
        resolve(outcome.ok ? { ok: true, kind: null, error: null, requestId } : { ...outcome, requestId });
      };
      const cancel = () =>
        settle({
          ok: false,
          kind: 'cancelled',
          error: 'The workspace changed before its documents finished saving.',
        });
      const timer = setTimeout(
        () =>
          settle({
            ok: false,
            kind: 'timeout',
            error: 'Saving open documents timed out. Keep the window open and try again.',
          }),
        timeoutMs,
      );
      pending.set(requestId, { pageId: page.id, settle });
      if (signal?.aborted) return cancel();
      signal?.addEventListener('abort', cancel, { once: true });
      try {
        page.send(DOCUMENT_SESSION_FLUSH_REQUEST_CHANNEL, { requestId, reason });
      } catch (error) {
        settle({ ok: false, kind: 'renderer-unavailable', error: errorText(error) });
      }
    });
  }

  function abandon(page: Page, error: string): void {
    for (const { pageId, settle } of pending.values()) {
      if (pageId === page.id) settle({ ok: false, kind: 'renderer-unavailable', error });
    }
  }

  function registerIpc(ipc: Pick<TrustedIpcMain, 'on'>): void {
    ipc.on(DOCUMENT_SESSION_FLUSH_RESULT_CHANNEL, ({ page }, payload) => {
      const answer = parseAnswer(payload);
      const entry = answer && pending.get(answer.requestId);
      if (!entry || entry.pageId !== page.id) return; // late, or not the page that was asked
      entry.settle(
        answer.ok ? { ok: true } : { ok: false, kind: 'persistence-failed', error: errorText(answer.error) },
      );
    });
  }

  return Object.freeze({ request, abandon, registerIpc });
}

function parseAnswer(payload: Wire): { requestId: string; ok: boolean; error: unknown } | null {
  if (typeof payload !== 'object' || payload === null || !('requestId' in payload)) return null;
  const { requestId, ok, error } = payload;
  return typeof requestId === 'string' ? { requestId, ok: ok === true, error } : null;
}

function errorText(error: unknown): string {
  const text = error instanceof Error ? error.message : error;
  return (typeof text === 'string' && text ? text : 'Unable to save open documents.').slice(
    0,
    MAX_ERROR_LENGTH,
  );
}
