/** Callers tell a cancellation and a time-out from a failure by the name. */
export function cancelled(message = 'Editor task cancelled.'): DOMException {
  return new DOMException(message, 'AbortError');
}

export function timedOut(message: string): DOMException {
  return new DOMException(message, 'TimeoutError');
}

/** The work goes on after its time is up; only the wait ends. */
export async function waitAtMost<T>(work: Promise<T>, timeoutMs: number, message: string): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(message)), timeoutMs);
  });
  try {
    return await Promise.race([work, timeout]);
  } finally {
    clearTimeout(timer);
  }
}

/** Waits for all, then fails with every failure. */
export async function settleAll(work: readonly Promise<unknown>[], message: string): Promise<void> {
  const outcomes = await Promise.allSettled(work);
  const errors = outcomes
    .filter((outcome) => outcome.status === 'rejected')
    .map(({ reason }) => reason as unknown);
  if (errors.length > 0) throw new AggregateError(errors, message);
}
