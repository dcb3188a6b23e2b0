/*
 * Reads the settings that a workspace folder carries and brings them into one complete form,
 * whatever version the file has. The folder and the file are inspected before anything is read;
 * the text is then parsed, and gaps are filled from related settings. A missing file goes the same
 * way as an empty object, so callers always get a full record or an error that says which step
 * failed. Nothing is written back or remembered between calls.
 */
import { describeError } from '#shared/describe-error.ts';
import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { explained } from '../files/explained-failure.ts';
import { resolveExistingWorkspacePath } from '../files/path-policy.ts';
import { readRegularFile } from '../files/regular-file.ts';

type GitService = 'github' | 'custom' | 'marrovek';

interface RemoteBranch {
  readonly service: GitService;
  readonly remote: string | null;
  readonly branch: string | null;
}

/** How a folder wants to be synchronised. Keys that are not ours stay with the record that has them. */
export interface MarrovekWorkspaceConfig {
  /**
   * Older files are converted while they are read, so callers see no other number.
   */
  readonly version: 3;
  readonly sync: { readonly sourceOfTruth: RemoteBranch };
  readonly git: { readonly primaryRemote: string | null; readonly watchedBranch: string | null };
  readonly backup: RemoteBranch & { readonly enabled: boolean };
  /** In ISO 8601 form. */
  readonly updatedAt?: string;
}

const MAX_CONFIG_BYTES = 1024 * 1024;

/** The folder's own `.marrovek/config.json`. A folder without one has the usual settings. */
export async function readMarrovekWorkspaceConfig(rootPath: string): Promise<MarrovekWorkspaceConfig> {
  const folder = path.join(await resolveExistingWorkspacePath(rootPath), '.marrovek');
  const file = path.join(folder, 'config.json');
  // lstat does not follow links, so a link to a directory is refused here, just like a link in
  // place of the file below.
  const folderStatus = await explained(
    'Unable to inspect MarroVek config directory',
    unlessMissing(lstat(folder)),
  );
  if (folderStatus && !folderStatus.isDirectory()) {
    throw new Error('MarroVek config directory must be a real directory inside the workspace.');
  }
  const fileStatus = await explained('Unable to inspect MarroVek config', unlessMissing(lstat(file)));
  if (fileStatus && !fileStatus.isFile()) {
    throw new Error('MarroVek config must be a regular file inside the workspace.');
  }
  const bytes = await explained(
    'Unable to read MarroVek config',
    unlessMissing(readRegularFile(file, MAX_CONFIG_BYTES)),
  );
  // A missing or empty file counts as an empty object. The function is async so that whatever
  // parsing or normalising throws becomes a rejection, which explained can then describe.
  const parse = async () => normalizeMarrovekWorkspaceConfig(JSON.parse(bytes?.toString() || '{}'));
  return explained('Unable to parse MarroVek config', parse());
}

/** Why the configuration cannot be used; null when it can. */
export function readConfigError(rootPath: string): Promise<string | null> {
  return readMarrovekWorkspaceConfig(rootPath).then(
    () => null,
    (error: unknown) => describeError(error),
  );
}

async function unlessMissing<T>(call: Promise<T>): Promise<T | null> {
  try {
    return await call;
  } catch (error) {
    // Only a missing entry becomes null. Denied access, for instance, must not pass for a folder
    // with the usual settings.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}

/** Files of the versions 1 and 2 name only a remote or a backup; the other places follow them. */
function normalizeMarrovekWorkspaceConfig(value: unknown): MarrovekWorkspaceConfig {
  const source = recordOf(value);
  // No version means 1, and "2" in quotes counts as 2. Other text becomes NaN, which is not in the
  // list and is refused.
  const version = Number(source['version'] ?? 1);
  if (![1, 2, 3].includes(version)) {
    throw new Error(`Unsupported MarroVek config version: ${String(source['version'])}`);
  }
  const sync = recordOf(source['sync']);
  const sourceOfTruth = recordOf(sync['sourceOfTruth']);
  const git = recordOf(source['git']);
  const backup = recordOf(source['backup']);

  const service = serviceOf(sourceOfTruth['service'] ?? backup['service']);
  const onCloud = service === 'marrovek'; // which has one branch only
  const primaryRemote = textOf(git['primaryRemote']);
  const watchedBranch = textOf(git['watchedBranch']);
  // The most specific place wins. A file with only a backup of remote "origin" and branch "main"
  // gets these as source of truth, primary remote and watched branch too, while the backup stays
  // off unless enabled is true.
  const remote = textOf(sourceOfTruth['remote']) ?? primaryRemote ?? textOf(backup['remote']);
  const branch = onCloud
    ? null
    : (textOf(sourceOfTruth['branch']) ?? watchedBranch ?? textOf(backup['branch']));
  const updatedAt = source['updatedAt'];
  // In each part the record from the file is spread first, so unknown keys survive but cannot
  // replace the normalised values after them. Spreading false or an empty text at the end adds no
  // updatedAt key.
  return {
    version: 3,
    sync: { ...sync, sourceOfTruth: { ...sourceOfTruth, service, remote, branch } },
    git: {
      ...git,
      primaryRemote: primaryRemote ?? remote,
      watchedBranch: onCloud ? null : (watchedBranch ?? branch),
    },
    backup: {
      ...backup,
      enabled: backup['enabled'] === true,
      service: serviceOf(backup['service'] ?? service),
      remote: textOf(backup['remote']) ?? remote,
      branch: textOf(backup['branch']) ?? branch,
    },
    ...(typeof updatedAt === 'string' && updatedAt && { updatedAt }),
  };
}

function recordOf(value: unknown): Readonly<Record<string, unknown>> {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};
}

function textOf(value: unknown): string | null {
  // Blank text becomes null rather than an empty string, so that the ?? chains go on to the next
  // place.
  return (typeof value === 'string' && value.trim()) || null;
}

function serviceOf(value: unknown): GitService {
  // Unknown and missing names both fall back to github instead of failing.
  return value === 'custom' || value === 'marrovek' ? value : 'github';
}
