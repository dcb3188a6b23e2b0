import { createPublishError } from '#shared/cloud/publish-error.ts';
import { NO_QUESTIONS } from '../change-git.ts';
import { execGit, GIT_MUTATION_TIMEOUT_MS, type GitOptions, type GitOutput } from '../git-command.ts';
import { readUserEnvironment } from '../git-environment.ts';
import { getGitErrorOutput } from '../git-failure.ts';
import { hideCredentials } from '../hide-credentials.ts';

const MAX_DIAGNOSTIC_LENGTH = 300;

interface CloudCommand extends Pick<GitOptions, 'timeout' | 'endsWhenSilent' | 'signal'> {
  /** For what must not show in a list of processes. */
  readonly input?: string;
}

/** Runs git with the programs of the user's terminal, such as the keyring's, and without a window that asks anything. */
export async function runForCloud(
  rootPath: string,
  args: readonly string[],
  options: CloudCommand = {},
): Promise<GitOutput> {
  const environment = { ...(await readUserEnvironment()), ...NO_QUESTIONS };
  return execGit(rootPath, args, { timeout: GIT_MUTATION_TIMEOUT_MS, ...options, environment });
}

/** Of an account that has lost its rights, servers also say that there is no such repository. */
export function asForbidden(error: unknown): Error | null {
  if (!/returned error: 403|HTTP 403|repository '.+' not found/.test(getGitErrorOutput(error))) return null;
  const message = 'You do not have permission to access this Cloud Project.';
  return createPublishError('PERMISSION_DENIED', message, false, error);
}

/** What git or the keyring says about a failure, in one line without secrets. */
export function explainDiagnostic(error: unknown): string {
  return hideCredentials(getGitErrorOutput(error))
    .replace(/(authorization:\s*(?:basic|bearer)\s+|\b(?:password|token|access_token)=)\S+/gi, '$1[redacted]')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, MAX_DIAGNOSTIC_LENGTH);
}
