/*
 * Asks a page over IPC to save its open documents and turns whatever happens first into one
 * result: the page's answer, a timeout, an abort, a failed send or the loss of the page. Requests
 * wait in a shared map under a random id, which the page has to send back with its answer. Each
 * ending goes through the request's own settle function. Answers are heard only after registerIpc
 * has run; until then a request can end only in one of the other ways.
 */
import { randomUUID } from 'node:crypto';
import type { Page } from '#runtime/port.ts';
import { documentFlushBridge, type DocumentFlushReason } from '#shared/documents/document-session-bridge.ts';
import { answerRequests, tellPage } from '../page-bridge.ts';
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
  registerIpc(ipc: TrustedIpcMain): void;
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
        // Deleting the entry doubles as the once-only check: when the timer fires after an answer,
        // it finds no entry and leaves the result alone.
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
      // The entry has to exist before the abort check and the send, because settle ignores an id
      // that is not in the map and an early failure would be lost.
      pending.set(requestId, { pageId: page.id, settle });
      // A signal that is already aborted fires no further event, so the listener alone would miss
      // it.
      if (signal?.aborted) return cancel();
      signal?.addEventListener('abort', cancel, { once: true });
      try {
        tellPage(page, documentFlushBridge.onRequested, { requestId, reason });
      } catch (error) {
        settle({ ok: false, kind: 'renderer-unavailable', error: errorText(error) });
      }
    });
  }

  function abandon(page: Page, error: string): void {
    // Settling removes the current entry, which Map iteration allows, so several requests of one
    // page all end here.
    for (const { pageId, settle } of pending.values()) {
      if (pageId === page.id) settle({ ok: false, kind: 'renderer-unavailable', error });
    }
  }

  function registerIpc(ipc: TrustedIpcMain): void {
    answerRequests(ipc, documentFlushBridge, {
      answer({ page }, { requestId, ok, error }) {
        const entry = typeof requestId === 'string' ? pending.get(requestId) : undefined;
        if (entry?.pageId !== page.id) return; // late, or not the page that was asked
        // Only the boolean true counts as saved; a string 'true', 1 or a missing value becomes
        // persistence-failed.
        entry.settle(
          ok === true ? { ok } : { ok: false, kind: 'persistence-failed', error: errorText(error) },
        );
      },
    });
  }

  return Object.freeze({ request, abandon, registerIpc });
}

function errorText(error: unknown): string {
  const text = error instanceof Error ? error.message : error;
  // An empty message, or a value that is neither an Error nor a string, gets the fallback text. A
  // text of 800 characters is cut to its first 500.
  return (typeof text === 'string' && text ? text : 'Unable to save open documents.').slice(
    0,
    MAX_ERROR_LENGTH,
  );
}
