import path from 'node:path';
import { normalizeEnvironment } from '../../../programs/normalize-environment.ts';

/** What the agent and its commands have of the user's environment. Keys of other services stay out of it. */
const INHERITED: ReadonlySet<string> = new Set(
  (
    'PATH HOME USER LOGNAME SHELL TMPDIR TEMP TMP LANG COLORTERM ' +
    'SSL_CERT_FILE SSL_CERT_DIR NODE_EXTRA_CA_CERTS HTTP_PROXY HTTPS_PROXY ALL_PROXY NO_PROXY ' +
    // Windows finds neither a shell nor its own parts without them.
    'USERPROFILE SYSTEMROOT WINDIR COMSPEC PATHEXT PROGRAMFILES'
  ).split(' '),
);

export type WorkerEnvironment = Readonly<Record<string, string>>;

export function inheritEnvironment(
  environment: Readonly<Record<string, unknown>>,
  platform: string = process.platform,
): WorkerEnvironment {
  const known = Object.entries(normalizeEnvironment(environment, platform)).filter(
    ([name]) => INHERITED.has(name.toUpperCase()) || name.startsWith('LC_'),
  );
  return { ...Object.fromEntries(known), TERM: 'dumb', MARROVEK_AGENT: '1' };
}

/** The SDK keeps what it writes in the agent's own folder, and fetches nothing by itself. */
export function buildMarroVekAgentEnvironment(
  environment: Readonly<Record<string, unknown>>,
  { profilePath, platform }: { readonly profilePath: string; readonly platform?: string },
): WorkerEnvironment {
  return {
    ...inheritEnvironment(environment, platform),
    PI_CODING_AGENT_DIR: path.join(profilePath, 'pi'),
    PI_CODING_AGENT_SESSION_DIR: path.join(profilePath, 'sessions'),
    PI_OFFLINE: '1',
    NODE_USE_SYSTEM_CA: '1', // a company's certificates are often there alone
  };
}
