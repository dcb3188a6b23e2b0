import { describeError } from './describe-error.ts';

/** Callers branch on the code; the message is for people. */
export interface CodedError extends Error {
  readonly code: string;
}

/** What is kept of a failure, and crosses between processes. */
export interface Failure {
  readonly message: string;
  readonly code?: string;
}

/** Of one file among several. */
export interface FileFailure extends Failure {
  /** Its name. */
  readonly subject?: string;
}

/** The code also reaches the page that has asked. `localization/explain-failure.ts` has the texts of those that users meet. */
export function codedError(code: string, message: string, cause?: unknown): CodedError {
  return Object.assign(new Error(message, cause === undefined ? {} : { cause }), { code });
}

export function failureOf(error: unknown): Failure {
  const code = codeOf(error);
  return { message: describeError(error), ...(code !== null && { code }) };
}

/** An explanation around a failure has the code of that failure. */
export function codeOf(error: unknown): string | null {
  const { code, cause }: { readonly code?: unknown; readonly cause?: unknown } = Object(error);
  if (typeof code === 'string') return code;
  return cause === undefined ? null : codeOf(cause);
}
