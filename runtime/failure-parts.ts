/** What of an error crosses a process border. Callers branch on the code; the message is for people. */
export interface FailureParts {
  readonly message: string;
  readonly code?: string;
}

export function splitFailure(error: unknown): FailureParts {
  const code = codeOf(error);
  const message = error instanceof Error ? error.message : String(error);
  return { message, ...(code !== null && { code }) };
}

/** An explanation around a failure has the code of that failure. */
function codeOf(error: unknown): string | null {
  const { code, cause }: { readonly code?: unknown; readonly cause?: unknown } = Object(error);
  if (typeof code === 'string') return code;
  return cause === undefined ? null : codeOf(cause);
}

export function joinFailure({ message, code }: FailureParts): Error {
  return Object.assign(new Error(message), code !== undefined && { code });
}
