/**
 * Turns any thrown value into text: a string `message` wins, otherwise `String` renders it, so
 * null gives "null".
 */
export function describeError(error: unknown): string {
  const { message }: { readonly message?: unknown } = Object(error);
  return typeof message === 'string' ? message : String(error);
}
