import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { codedError, codeOf } from '#shared/coded-error.ts';
import { describeError } from '#shared/describe-error.ts';
import { fieldsOf, usableText } from '#shared/fields.ts';
import type { MarrovekWorkspaceConfig, SyncService } from '#shared/git/marrovek-workspace-config.ts';
import { allowMissing } from '../../files/allow-missing.ts';
import { writeDurableFile } from '../../files/durable-file.ts';
import { explained } from '../../files/explained-failure.ts';
import { resolveExistingWorkspacePath } from '../../files/path-policy.ts';
import { readRegularFile } from '../../files/regular-file.ts';

const MAX_CONFIG_BYTES = 1024 * 1024;

const DAMAGED = 'CONFIG_DAMAGED';

/** The folder's own `.marrovek/config.json`. A folder without one has the usual settings. */
export async function readMarrovekWorkspaceConfig(rootPath: string): Promise<MarrovekWorkspaceConfig> {
  const folder = path.join(await resolveExistingWorkspacePath(rootPath), '.marrovek');
  const file = path.join(folder, 'config.json');
  const folderStatus = await explained(
    'Unable to inspect MarroVek config directory',
    lstat(folder).catch(allowMissing),
  );
  if (folderStatus && !folderStatus.isDirectory()) {
    throw new Error('MarroVek config directory must be a real directory inside the workspace.');
  }
  const fileStatus = await explained('Unable to inspect MarroVek config', lstat(file).catch(allowMissing));
  if (fileStatus && !fileStatus.isFile()) {
    throw new Error('MarroVek config must be a regular file inside the workspace.');
  }
  const bytes = await explained(
    'Unable to read MarroVek config',
    readRegularFile(file, MAX_CONFIG_BYTES).catch(allowMissing),
  );
  try {
    return normalizeMarrovekWorkspaceConfig(JSON.parse(bytes?.toString() || '{}'));
  } catch (error) {
    throw codedError(DAMAGED, `Unable to parse MarroVek config: ${describeError(error)}`, error);
  }
}

/** Replaces the whole file at once. Answers what it holds now. */
export async function writeMarrovekWorkspaceConfig(
  rootPath: string,
  config: unknown,
): Promise<MarrovekWorkspaceConfig> {
  const root = await resolveExistingWorkspacePath(rootPath);
  const written = { ...normalizeMarrovekWorkspaceConfig(config), updatedAt: new Date().toISOString() };
  await readMarrovekWorkspaceConfig(root).catch((error: unknown) => {
    // A damaged file is replaced; what is no file, or a link to somewhere else, is not.
    if (codeOf(error) !== DAMAGED) throw error;
  });
  const file = path.join(root, '.marrovek/config.json');
  const text = `${JSON.stringify(written, null, 2)}\n`;
  await explained('Unable to write MarroVek config', writeDurableFile(file, text));
  return written;
}

/** Why the configuration cannot be used; null when it can. */
export function readConfigError(rootPath: string): Promise<string | null> {
  return readMarrovekWorkspaceConfig(rootPath).then(
    () => null,
    (error: unknown) => describeError(error),
  );
}

/** Files of the versions 1 and 2 name only a remote or a backup; the other places follow them. */
function normalizeMarrovekWorkspaceConfig(value: unknown): MarrovekWorkspaceConfig {
  const source = fieldsOf(value);
  const version = Number(source['version'] ?? 1);
  if (![1, 2, 3].includes(version)) {
    throw new Error(`Unsupported MarroVek config version: ${String(source['version'])}`);
  }
  const sync = fieldsOf(source['sync']);
  const sourceOfTruth = fieldsOf(sync['sourceOfTruth']);
  const git = fieldsOf(source['git']);
  const backup = fieldsOf(source['backup']);

  const service = serviceOf(sourceOfTruth['service'] ?? backup['service']);
  const onCloud = service === 'marrovek'; // which has one branch only
  const primaryRemote = usableText(git['primaryRemote']);
  const watchedBranch = usableText(git['watchedBranch']);
  const remote = usableText(sourceOfTruth['remote']) ?? primaryRemote ?? usableText(backup['remote']);
  const branch = onCloud
    ? null
    : (usableText(sourceOfTruth['branch']) ?? watchedBranch ?? usableText(backup['branch']));
  const updatedAt = source['updatedAt'];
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
      remote: usableText(backup['remote']) ?? remote,
      branch: usableText(backup['branch']) ?? branch,
    },
    ...(typeof updatedAt === 'string' && updatedAt && { updatedAt }),
  };
}

function serviceOf(value: unknown): SyncService {
  return value === 'custom' || value === 'marrovek' ? value : 'github';
}
