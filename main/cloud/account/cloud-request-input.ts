/** What a page may put into a request to the cloud service; the host is never its choice. */

export function requireNonEmptyString(value: unknown, message: string): string {
  if (typeof value !== 'string' || value.trim() === '') throw new Error(message);
  return value.trim();
}

/** Two slashes would begin the name of another host. */
export function requireCloudApiPath(value: unknown): string {
  if (typeof value === 'string' && /^\/(?!\/)/.test(value)) return value;
  throw new Error('Cloud API path must be a root-relative path.');
}

export function normalizeCloudRequestHeaders(value: unknown): Record<string, string> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return {};
  const given = Object.entries(value).filter(
    ([name, content]) => name.trim() !== '' && content !== null && content !== undefined,
  );
  return Object.fromEntries(given.map(([name, content]) => [name, String(content)]));
}
