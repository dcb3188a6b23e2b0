/** Keeps what every program can take; on Windows the search path gets one spelling. */
export function normalizeEnvironment(
  env: Readonly<Record<string, unknown>>,
  platform: string = process.platform,
): Record<string, string> {
  const normalized: Record<string, string> = {};
  for (const [name, value] of Object.entries(env)) {
    if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(name) || typeof value !== 'string' || value.includes('\0')) continue;
    const isSearchPath = platform === 'win32' && /^path(ext)?$/i.test(name);
    normalized[isSearchPath ? name.toUpperCase() : name] = value;
  }
  return normalized;
}
