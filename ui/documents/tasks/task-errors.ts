/** Callers tell a cancellation and a time-out from a failure by the name. */
export function cancelled(message = 'Editor task cancelled.'): DOMException {
  return new DOMException(message, 'AbortError');
}

export function timedOut(message: string): DOMException {
  return new DOMException(message, 'TimeoutError');
}

/** Waits for all, then fails with every failure. */
export async function settleAll(work: readonly Promise<unknown>[], message: string): Promise<void> {
  const outcomes = await Promise.allSettled(work);
  const errors = outcomes
    .filter((outcome) => outcome.status === 'rejected')
    .map(({ reason }) => reason as unknown);
  if (errors.length > 0) throw new AggregateError(errors, message);
}
