/** Callers branch on the code; the message is for people. */
export interface CodedError extends Error {
  readonly code: string;
}

/** The code also reaches the page that has asked. */
export function codedError(code: string, message: string, cause?: unknown): CodedError {
  return Object.assign(new Error(message, { cause }), { code });
}
