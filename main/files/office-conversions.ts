/*
 * Runs Office conversions on behalf of pages and lets a page abort its own. Each running
 * conversion has an AbortController filed under the page id and then the request id; convert files
 * it before the converter starts and removes it however the converter ends, while cancel only
 * looks it up and aborts it. A page that leaves its document, crashes or is destroyed aborts its
 * conversions through the same controllers.
 */
import type { Page } from '#runtime/port.ts';
import type { OfficeDocumentConverter } from '../platform/macos-office-conversion.ts';

/** The conversions that run for the windows. A page names its own by a request id, to cancel them. */
export interface OfficeConversions {
  convert(
    page: Page,
    rootPath: string,
    request: { readonly path: string; readonly requestId?: unknown },
  ): ReturnType<OfficeDocumentConverter>;
  /** False when the page runs no such conversion. */
  cancel(page: Page, requestId: unknown): boolean;
}

const MAX_OFFICE_CONVERSIONS_PER_WINDOW = 2;
const REQUEST_ID = /^[\w.:-]{1,128}$/;

export function createOfficeConversions(convertDocument: OfficeDocumentConverter): OfficeConversions {
  const runningByPage = new Map<number, Map<string, AbortController>>();

  const convert: OfficeConversions['convert'] = async (page, rootPath, request) => {
    const requestId = requireRequestId(request.requestId);
    const running = runningByPage.get(page.id) ?? new Map<string, AbortController>();
    if (running.has(requestId)) {
      throw new Error('An Office conversion with this request id is already running.');
    }
    if (running.size === MAX_OFFICE_CONVERSIONS_PER_WINDOW) {
      const limit = MAX_OFFICE_CONVERSIONS_PER_WINDOW;
      throw new Error(`Only ${limit} Office conversions may run in one window at a time.`);
    }
    const cancellation = new AbortController();
    // Nothing is awaited between the lookup and this line, so two requests from one page cannot
    // both pass the checks above with the same id, or both take the last slot.
    runningByPage.set(page.id, running.set(requestId, cancellation));
    const stopWatching = onDocumentGone(page, () => cancellation.abort());
    try {
      return await convertDocument(rootPath, request.path, { signal: cancellation.signal });
    } finally {
      stopWatching();
      running.delete(requestId);
      if (running.size === 0) runningByPage.delete(page.id);
    }
  };

  function cancel(page: Page, requestId: unknown): boolean {
    // The entry stays until the converter settles. A cancelled conversion therefore keeps its id
    // and its slot until then, and cancelling it again still returns true.
    const cancellation = runningByPage.get(page.id)?.get(requireRequestId(requestId));
    cancellation?.abort();
    return cancellation !== undefined;
  }

  return Object.freeze({ convert, cancel });
}

/**
 * Accepts 1 to 128 letters, digits, underscores, dots, colons or hyphens. A missing id throws too,
 * in cancel as well as in convert.
 */
function requireRequestId(value: unknown): string {
  if (typeof value === 'string' && REQUEST_ID.test(value)) return value;
  throw new Error('Office conversion request id is invalid.');
}

/** Calls `gone` when the page leaves its document, crashes or closes, until the returned function is called. */
function onDocumentGone(page: Page, gone: () => void): () => void {
  const offs = [
    page.on('navigating', ({ sameDocument }) => sameDocument || gone()),
    page.on('crashed', gone),
    page.on('destroyed', gone),
  ];
  return () => offs.forEach((off) => off());
}
