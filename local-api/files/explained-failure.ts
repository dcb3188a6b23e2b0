import { describeError } from '#shared/describe-error.ts';

/**
 * Waits for a file-system call. When it fails, the message says what could not be done and ends in the system's own
 * words ("… no such file or directory …"), by which callers tell a missing entry from a forbidden one.
 */
export async function explained<T>(failure: string, call: Promise<T>): Promise<T> {
  try {
    return await call;
  } catch (error) {
    throw explainedFailure(failure, error);
  }
}

export function explainedFailure(failure: string, error: unknown): Error {
  return new Error(`${failure}: ${describeError(error)}`, { cause: error });
}
