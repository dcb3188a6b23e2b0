import { constants } from 'node:fs';
import { access, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import type { EnvironmentSnapshot } from '../../programs/command-environment.ts';
import { DiscoveryIoError, lookAtFile } from '../../programs/discovery-io.ts';
import type { ExecutableDiscoveryPort } from '../../programs/executable-discovery.ts';
import { withFixedSearchPath } from '../../programs/search-path.ts';
import type { Environment } from '../../programs/process-invocation.ts';
import {
  LOCAL_AGENT_INSTALLATIONS,
  type ExecutableCandidate,
  type LocalAgentInstallation,
} from './agent-installations.ts';
import { showsIdentity } from './identity-evidence.ts';

/** Finds the programs of agents. Nothing that is found is run. */
export interface LocalAgentExecutableResolver {
  /** One reading of the user's variables serves many searches. */
  createContext(): Promise<EnvironmentSnapshot>;
  /** The last one, without a wait; tells when there is a later one. */
  recallContext(onRenewed?: () => void): Promise<EnvironmentSnapshot>;
  resolve(agentId: LocalAgentInstallationId, context: EnvironmentSnapshot): Promise<ExecutableObservation>;
}

export type ExecutableObservation =
  | { readonly status: 'found'; readonly executable: FoundExecutable }
  | { readonly status: 'not-found' }
  /** Nobody can say whether it is there, or it is there and cannot be used. The reason names no path. */
  | { readonly status: 'failed'; readonly reasonCode: string };

export interface FoundExecutable {
  /** As it was searched: for a link, the link itself. */
  readonly executablePath: string;
  readonly canonicalIdentity: string;
  /** Changes with the file. */
  readonly identityFingerprint: string;
  readonly source: ExecutableCandidate['source'] | 'path-installation';
  /** What the program must be started with. */
  readonly environment: Environment;
}

interface Candidate {
  readonly path: string;
  readonly source: FoundExecutable['source'];
}

const MAX_FOLDERS = 256;
const WINDOWS_EXTENSIONS = new Set(['.com', '.exe', '.bat', '.cmd']);

/**
 * `isProjectFolder` tells of folders whose programs belong to a project: a search path that was set up for one project
 * must not decide what runs in all.
 */
export function createLocalAgentExecutableResolver(
  { nodePlatform: platform, homedir, captureEnvironment, recallEnvironment }: ExecutableDiscoveryPort,
  isProjectFolder: (folder: string) => boolean = () => false,
): LocalAgentExecutableResolver {
  async function resolve(
    agentId: LocalAgentInstallationId,
    { environment, complete }: EnvironmentSnapshot,
  ): Promise<ExecutableObservation> {
    const installation = LOCAL_AGENT_INSTALLATIONS[agentId];
    const known = installation.candidatePaths({ env: environment, homedir, platform });
    const named = known.filter(({ source }) => source === 'environment-override');
    const usual = known.filter(({ source }) => source === 'product-fallback');
    const onSearchPath = installation.searchPath
      ? listSearchPath(environment, installation.executableNames, platform)
      : [];

    let failure: string | null = null;
    for (const candidate of [...named, ...onSearchPath, ...usual]) {
      const outcome = await check(installation, candidate).catch(reasonOf);
      if (typeof outcome === 'object') {
        return { status: 'found', executable: { ...outcome, environment: withFixedSearchPath(environment) } };
      }
      // Whoever has named a program does not want another one.
      if (candidate.source === 'environment-override') {
        return { status: 'failed', reasonCode: `configured-${outcome}` };
      }
      if (outcome === 'filesystem-busy') return { status: 'failed', reasonCode: outcome };
      if (outcome !== 'path-not-found') failure ??= outcome;
    }
    // Without the user's search path nothing is proved.
    const reasonCode = complete ? failure : 'environment-unavailable';
    return reasonCode === null ? { status: 'not-found' } : { status: 'failed', reasonCode };
  }

  async function check(
    { evidence }: LocalAgentInstallation,
    { path: executablePath, source }: Candidate,
  ): Promise<Omit<FoundExecutable, 'environment'>> {
    if (!path.isAbsolute(executablePath)) throw new UnusableExecutable('invalid-configuration');
    const identity = await lookAtFile(executablePath, () => identify(executablePath));
    const { canonicalIdentity } = identity;
    if (source === 'path-installation' && isProjectFolder(path.dirname(canonicalIdentity))) {
      throw new UnusableExecutable('path-not-found');
    }
    const isAmbiguous = evidence?.names.includes(path.parse(executablePath).name);
    if (isAmbiguous && source !== 'environment-override') {
      const isShown = await lookAtFile(canonicalIdentity, () => showsIdentity(evidence!, canonicalIdentity));
      if (!isShown) throw new UnusableExecutable('identity-mismatch');
    }
    return { executablePath, source, ...identity };
  }

  return Object.freeze({ createContext: captureEnvironment, recallContext: recallEnvironment, resolve });
}

/** To be called right before the program is started: it may have been replaced since it was found. */
export async function assertExecutableIdentity(executable: FoundExecutable): Promise<void> {
  const { executablePath, canonicalIdentity, identityFingerprint } = executable;
  const now = await lookAtFile(executablePath, () => identify(executablePath));
  if (now.canonicalIdentity === canonicalIdentity && now.identityFingerprint === identityFingerprint) return;
  throw new Error('Local executable changed identity before launch.');
}

class UnusableExecutable extends Error {
  readonly code: string;
  constructor(code: string) {
    super('This program cannot be used.');
    this.code = code;
  }
}

async function identify(file: string) {
  const canonicalIdentity = await realpath(file);
  const status = await stat(canonicalIdentity);
  if (!status.isFile()) throw new UnusableExecutable('not-a-file');
  await access(canonicalIdentity, constants.X_OK);
  const { dev, ino, size, mtimeMs } = status;
  return { canonicalIdentity, identityFingerprint: [dev, ino, size, Math.trunc(mtimeMs)].join(':') };
}

function reasonOf(error: unknown): string {
  const { code } = error as { readonly code?: unknown };
  if (code === 'ENOENT' || code === 'ENOTDIR') return 'path-not-found';
  if (code === 'EACCES' || code === 'EPERM') return 'permission-denied';
  const isOurs = error instanceof UnusableExecutable || error instanceof DiscoveryIoError;
  return isOurs ? error.code : 'filesystem-error';
}

/** Every name in the first folder comes before the second folder. */
function listSearchPath(
  environment: Environment,
  names: readonly string[],
  platform: string,
): readonly Candidate[] {
  const isWindows = platform === 'win32';
  const { isAbsolute, join, delimiter } = isWindows ? path.win32 : path.posix;
  const folders = new Set((environment['PATH'] ?? '').split(delimiter).filter(isAbsolute));
  const extensions = (environment['PATHEXT'] ?? '.COM;.EXE;.BAT;.CMD').toLowerCase().split(';');
  const endings = isWindows ? extensions.filter((extension) => WINDOWS_EXTENSIONS.has(extension)) : [''];
  const files = names.flatMap((name) => endings.map((ending) => `${name}${ending}`));
  return [...folders]
    .slice(0, MAX_FOLDERS)
    .flatMap((folder) =>
      files.map((file) => ({ path: join(folder, file), source: 'path-installation' as const })),
    );
}
