import { lstat, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { prepareBeside } from '#local-api/files/prepare-beside.ts';
import { removeAbandoned } from '#local-api/files/remove-abandoned.ts';
import { renameWithoutReplacing } from '#local-api/files/rename-without-replacing.ts';
import { cloneGitRepository } from '#local-api/git/git-command.ts';
import { GitFailure } from '#local-api/git/git-failure.ts';
import { codedError, type CodedError } from '#shared/coded-error.ts';
import { REPOSITORY_PROVIDERS } from '#shared/projects/project-repository-address.ts';
import type { NativeTranslator } from '../../localization/native-catalog-loader.ts';
import { explainTakenName, type GitRepository } from './project-entry-rules.ts';

const REFUSED_LOGIN =
  /authentication failed|could not read username|permission denied \(publickey|terminal prompts disabled/i;
const UNREACHABLE =
  /could not resolve host|network is unreachable|connection (?:timed out|refused)|failed to connect/i;
const FULL_DISK = /no space left on device|out of diskspace|disk quota exceeded/i;
/** Git's last word on any failed connection; nothing but advice follows. */
const NO_CONNECTION = 'fatal: Could not read from remote repository.';

const STAGING_NAME = 'marrovek-clone-';

/**
 * Clones into a new folder of the repository's name and answers its path. The folder gets the name when the clone is
 * complete, and never that of something else.
 */
export async function cloneRepository(
  parentPath: string,
  repository: GitRepository,
  t: NativeTranslator,
  signal: AbortSignal,
): Promise<string> {
  const { name, url } = repository;
  const projectPath = path.join(parentPath, name);
  if (await lstat(projectPath).catch(allowMissing)) throw explainTakenName(name, t);
  void removeAbandoned(parentPath);
  try {
    return await prepareBeside(path.join(parentPath, `${STAGING_NAME}${name}-`), async (stagingPath) => {
      await mkdir(stagingPath);
      await cloneGitRepository(stagingPath, url, { signal });
      await renameWithoutReplacing(stagingPath, projectPath);
      return projectPath;
    });
  } catch (error) {
    throw explainCloneFailure(error, repository, t);
  }
}

function explainCloneFailure(
  error: unknown,
  { name, provider }: GitRepository,
  t: NativeTranslator,
): CodedError {
  const failure = error as NodeJS.ErrnoException;
  if (failure.code === 'EEXIST') return explainTakenName(name, t);
  if (failure.name === 'AbortError') {
    return codedError('CLONE_CANCELLED', 'Repository cloning was cancelled.');
  }
  // A clone that was ended because nothing came any more has reported nothing but progress.
  const isSilent = error instanceof GitFailure && error.killed;
  const report = error instanceof GitFailure && !isSilent ? error.stderr : '';
  const { label } = REPOSITORY_PROVIDERS[provider];
  if (REFUSED_LOGIN.test(report)) {
    const text = t('native.projectEntry.loginRefused', { provider: label });
    return codedError('CLONE_AUTHENTICATION_FAILED', text);
  }
  if (isSilent || UNREACHABLE.test(report)) {
    return codedError('CLONE_FAILED', t('native.projectEntry.unreachable', { provider: label }));
  }
  if (FULL_DISK.test(report)) return codedError('DISK_FULL', 'The disk is full.');
  return codedError('CLONE_FAILED', findReason(report) || failure.message);
}

/** The first thing that went wrong, which has brought about the others. */
function findReason(report: string): string | undefined {
  const [beforeAdvice = ''] = report.split(NO_CONNECTION);
  const lines = beforeAdvice.trim().split(/[\r\n]+/);
  return lines.find((line) => line.startsWith('fatal: ')) ?? lines.at(-1);
}
