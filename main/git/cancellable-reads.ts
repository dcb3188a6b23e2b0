import type { Page } from '#runtime/port.ts';

/** Reads that a page can call off by an id of its choice. */
export interface CancellableReads {
  /** A new read with the same id takes the place of the earlier one. One without a usable id cannot be called off. */
  run<Result>(
    page: Page,
    requestId: unknown,
    read: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result>;
  /** A read that has not begun yet ends as soon as it does: the two messages may overtake each other. */
  cancel(page: Page, requestId: unknown): void;
  /** Nobody waits for its reads any more. */
  cancelAll(page: Page): void;
}

const CANCELLED_BEFORE_START_MS = 30_000;

export function createCancellableReads(): CancellableReads {
  const running = new Map<string, AbortController>();
  const cancelledBeforeStart = new Set<string>();

  async function run<Result>(
    page: Page,
    requestId: unknown,
    read: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const key = keyOf(page, isRequestId(requestId) ? requestId : crypto.randomUUID());
    const controller = new AbortController();
    running.get(key)?.abort();
    running.set(key, controller);
    if (cancelledBeforeStart.delete(key)) controller.abort();
    try {
      return await read(controller.signal);
    } finally {
      if (running.get(key) === controller) running.delete(key);
    }
  }

  function cancel(page: Page, requestId: unknown): void {
    if (!isRequestId(requestId)) return;
    const key = keyOf(page, requestId);
    const controller = running.get(key);
    if (controller) {
      controller.abort();
      return;
    }
    cancelledBeforeStart.add(key);
    setTimeout(() => cancelledBeforeStart.delete(key), CANCELLED_BEFORE_START_MS).unref();
  }

  function cancelAll(page: Page): void {
    for (const [key, controller] of running) if (key.startsWith(keyOf(page, ''))) controller.abort();
  }

  return Object.freeze({ run, cancel, cancelAll });
}

function keyOf({ id }: Page, requestId: string): string {
  return `${id}:${requestId}`;
}

function isRequestId(value: unknown): value is string {
  return typeof value === 'string' && /^[\w.:-]{1,160}$/.test(value);
}
