/** What of an error crosses a process border. Callers branch on the code; the message is for people. */
export interface FailureParts {
  readonly message: string;
  readonly code?: string;
}

export function splitFailure(error: unknown): FailureParts {
  const { code }: { readonly code?: unknown } = Object(error);
  const message = error instanceof Error ? error.message : String(error);
  return { message, ...(typeof code === 'string' && { code }) };
}

export function joinFailure({ message, code }: FailureParts): Error {
  return Object.assign(new Error(message), code !== undefined && { code });
}
