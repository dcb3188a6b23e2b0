import { isNameTooLong, isPortableName } from '#local-api/project-templates/portable-name.ts';
import { codedError, type CodedError } from '#shared/coded-error.ts';
import { PROJECT_NAME_MAX_LENGTH } from '#shared/projects/project-entry-records.ts';
import {
  parseRepositoryAddress,
  REPOSITORY_PROVIDERS,
  type RepositoryProvider,
} from '#shared/projects/project-repository-address.ts';
import type { NativeTranslator } from '../../localization/native-catalog-loader.ts';

export interface GitRepository {
  /** As the user typed it, without the blanks around it. */
  readonly url: string;
  readonly provider: RepositoryProvider;
  readonly name: string;
}

/** The name without the blanks around it. It must be possible on every platform, as projects move between them. */
export function requireProjectName(value: unknown, t: NativeTranslator): string {
  const name = typeof value === 'string' ? value.trim() : '';
  const refuse = (message: string) => codedError('INVALID_PROJECT_NAME', message);
  if (!name) throw refuse(t('native.projectEntry.nameMissing'));
  if (name.length > PROJECT_NAME_MAX_LENGTH || isNameTooLong(name)) {
    throw refuse(t('native.projectEntry.nameTooLong', { limit: PROJECT_NAME_MAX_LENGTH }));
  }
  if (!isPortableName(name))
    throw refuse(t('native.projectEntry.nameInvalid', { characters: '/ \\ : * ? " < > |' }));
  return name;
}

/** A repository on one of the services we know, or on the expected one. The page has checked the address already. */
export function requireGitRepository(value: unknown, t: NativeTranslator, expected?: unknown): GitRepository {
  if (expected !== undefined && !isProvider(expected)) {
    throw codedError('INVALID_REPOSITORY_PROVIDER', 'Choose GitHub or GitLab as the repository source.');
  }
  const refuse = (message: string) => codedError('INVALID_REPOSITORY_URL', message);
  const target = describeRepository(expected);
  const url = typeof value === 'string' ? value.trim() : '';
  if (!url) throw refuse(`Enter a ${target} URL.`);
  const address = parseRepositoryAddress(url);
  if (address === 'malformed') throw refuse(`Enter a valid ${target} URL.`);
  if (address === 'unsupported' || (expected && address.provider !== expected)) {
    throw refuse(`Use an HTTPS or SSH URL for a ${target}.`);
  }

  const { provider, segments } = address;
  const name = segments.at(-1)?.replace(/\.git$/i, '') ?? '';
  const isPath = [...segments, name].every((segment) => /^(?!\.\.?$)[\w.-]+$/.test(segment));
  if (!isPath || segments.length < 2 || (provider === 'github' && segments.length > 2)) {
    throw refuse(t('native.projectEntry.addressInvalid', { provider: REPOSITORY_PROVIDERS[provider].label }));
  }
  return { url, provider, name: requireProjectName(name, t) };
}

export function explainTakenName(name: string, t: NativeTranslator): CodedError {
  return codedError('PROJECT_ALREADY_EXISTS', t('native.projectEntry.nameTaken', { name }));
}

function isProvider(value: unknown): value is RepositoryProvider {
  return typeof value === 'string' && Object.hasOwn(REPOSITORY_PROVIDERS, value);
}

function describeRepository(provider?: RepositoryProvider): string {
  return `${provider ? REPOSITORY_PROVIDERS[provider].label : 'GitHub or GitLab'} repository`;
}
