/*
 * Finds out which build is running and gives the runtime the name, data folder and id of its
 * channel. A packaged application must have a valid record whose version equals the runtime's, or
 * loading throws. From sources, a generated record is tried first, and git is asked only when that
 * gives nothing, so a development start does not fail for want of a record. The channel of the
 * loaded info is of the type that the identity step takes.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import type { DesktopRuntime, RuntimeFacts } from '#runtime/port.ts';
import { describeError } from '#shared/describe-error.ts';
import {
  assertDesktopBuildInfo,
  resolveDesktopBuildIdentity,
  type DesktopBuildInfo,
} from '#shared/desktop/desktop-build-identity.ts';
import { getDesktopApplicationChannelPolicy } from '#shared/desktop/application-identity.ts';

interface ApplicationIdentity {
  readonly applicationId: string;
  readonly applicationName: string;
  readonly userDataPath: string;
}

/**
 * Holds for each git call; deriving an identity makes two in a row, so a hanging git can block the
 * start for about six seconds.
 */
const GIT_TIMEOUT_MS = 3_000;

/** A packaged application carries its identity; without a valid one it does not start. */
export function loadDesktopBuildInfo({ facts }: { facts: RuntimeFacts }): DesktopBuildInfo {
  if (!facts.packaged) {
    return readGeneratedBuildInfo(facts.folders.application) ?? deriveDevelopmentBuildInfo(facts);
  }
  // The check stands outside the `try` of the reader, so a record that parses but is not valid
  // keeps its own error message.
  const buildInfo = assertDesktopBuildInfo(readPackagedBuildInfo(facts.folders.resources));
  if (buildInfo.version === facts.version) return buildInfo;
  throw new Error(
    `Packaged Desktop version ${facts.version} does not match Build Identity ${buildInfo.version}.`,
  );
}

/** Each channel has a name and a data folder of its own; before the instance claim, which lies in that folder. */
export function configureDesktopApplicationIdentity(options: {
  runtime: Pick<DesktopRuntime, 'facts' | 'identify'>;
  channel: DesktopBuildInfo['channel'];
}): ApplicationIdentity {
  const { runtime, channel } = options;
  const { applicationId, applicationName, userDataName } = getDesktopApplicationChannelPolicy(channel);
  const userDataPath = path.join(runtime.facts.folders.applicationData, userDataName);
  runtime.identify({ name: applicationName, dataFolder: userDataPath, applicationId });
  return Object.freeze({ applicationId, applicationName, userDataPath });
}

/**
 * A missing file and broken JSON end in the same error, with the first one kept as its cause.
 */
function readPackagedBuildInfo(resources: string): unknown {
  try {
    return JSON.parse(readFileSync(path.join(resources, 'build-info.json'), 'utf8'));
  } catch (error) {
    const detail = describeError(error);
    throw new Error(`Packaged MarroVek Desktop is missing valid build-info.json: ${detail}`, {
      cause: error,
    });
  }
}

/** What a build script has left for development; a record of another channel was meant for a package. */
function readGeneratedBuildInfo(applicationFolder: string): DesktopBuildInfo | null {
  const file = path.join(applicationFolder, 'generated/desktop-build-info.json');
  // Having no generated record is normal and stays silent; only one that is there but cannot be
  // used is worth a warning.
  if (!existsSync(file)) return null;
  try {
    const buildInfo = assertDesktopBuildInfo(JSON.parse(readFileSync(file, 'utf8')));
    return buildInfo.channel === 'dev' ? buildInfo : null;
  } catch (error) {
    console.warn('Ignoring invalid generated development Build Identity:', error);
    return null;
  }
}

/**
 * Works without git too: every answer that is missing has a substitute, so version 2.0.0 outside a
 * repository becomes `2.0.0-dev.g00000000.dirty`.
 */
function deriveDevelopmentBuildInfo({ folders, version }: RuntimeFacts): DesktopBuildInfo {
  const git = (...command: string[]) => runGit(folders.application, command);
  const commit = git('rev-parse', 'HEAD')?.trim().toLowerCase() ?? '';
  return resolveDesktopBuildIdentity({
    baseVersion: version,
    channel: 'dev',
    commitSha: /^[0-9a-f]{40}$/.test(commit) ? commit : '0'.repeat(40),
    sourceDirty: git('status', '--porcelain', '--untracked-files=normal') !== '',
  });
}

/** The output; null when git is missing, fails or takes too long. */
function runGit(folder: string, command: readonly string[]): string | null {
  // A missing program or a timeout does not throw here; both leave `status` null, which the return
  // below turns into null.
  const { status, stdout } = spawnSync('git', command, {
    cwd: folder,
    encoding: 'utf8',
    timeout: GIT_TIMEOUT_MS,
    windowsHide: true,
  });
  return status === 0 ? stdout : null;
}
