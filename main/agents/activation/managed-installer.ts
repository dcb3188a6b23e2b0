import { randomUUID } from 'node:crypto';
import {
  chmod,
  lstat,
  mkdir,
  mkdtemp,
  readdir,
  realpath,
  rename,
  rm,
  symlink,
  writeFile,
} from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { lock } from 'proper-lockfile';
import { managedAgentFolder } from '#local-api/agents/catalog/agent-installations.ts';
import { downloadFile, type Fetch } from '#local-api/downloads/download-file.ts';
import { flushFiles } from '#local-api/downloads/flush-files.ts';
import { unpackArchive } from '#local-api/downloads/unpack-archive.ts';
import { readRegularFile } from '#local-api/files/regular-file.ts';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import { parseFields } from '#shared/fields.ts';
import { ActivationError, failStep } from './activation-error.ts';
import type { InstallProgress } from './activation-service.ts';
import type { ManagedRecipe } from './managed-recipes.ts';

/*
 * Agents that the application installs lie in the user's home folder:
 *
 *     .marrovek/agent-runtimes/codex/
 *         0.155.1/              one version, whole from its first moment
 *             codex             what is started: the program itself, or a link to it
 *             installation.json
 *         current -> 0.155.1    the version in use
 *         .staging-x7Gd2k/      what is half done; the next installation removes it
 *
 * Each step is a single rename, so whenever the application is killed, the next installation ends well.
 */

export interface ManagedInstaller {
  install(setupId: LocalAgentInstallationId, recipe: ManagedRecipe, progress: InstallProgress): Promise<void>;
  /** Removes what an earlier run of the application has left half done. */
  tidy(setupId: LocalAgentInstallationId): Promise<void>;
}

interface InstallerOptions {
  readonly homedir: string;
  readonly fetch: Fetch;
  /** Fails for a program that does not run here. */
  readonly verify: (program: string, signal: AbortSignal) => Promise<void>;
}

const RECORD = 'installation.json';
const MAX_RECORD_BYTES = 4_096;
const STAGING = '.staging-';
const NEXT = '.current-';
/** Another application may install the same agent. One that was killed no longer refreshes its lock. */
const LOCK = { stale: 10_000, update: 2_000 };

export function createManagedInstaller({ homedir, fetch, verify }: InstallerOptions): ManagedInstaller {
  /** Does something alone in the folder of an agent, after what others have left there is gone. */
  async function withFolder(
    folder: string,
    signal: AbortSignal,
    work: (signal: AbortSignal) => Promise<void>,
  ): Promise<void> {
    const lost = new AbortController();
    const unlock = await waitForLock(folder, signal, () =>
      lost.abort(new ActivationError('installation-busy')),
    );
    try {
      for (const name of await listLeftovers(folder))
        await rm(path.join(folder, name), { recursive: true, force: true });
      await work(AbortSignal.any([signal, lost.signal]));
    } finally {
      await unlock().catch(() => {}); // somebody else has it
    }
  }

  async function install(
    setupId: LocalAgentInstallationId,
    recipe: ManagedRecipe,
    { signal, onInstalled, onDownloaded }: InstallProgress,
  ): Promise<void> {
    // The home folder itself may be reached through a link.
    const folder = managedAgentFolder(await realpath(homedir), setupId);
    await mkdir(folder, { recursive: true, mode: 0o700 });
    if ((await realpath(folder)) !== folder) throw new ActivationError('installation');
    await withFolder(folder, signal, async (alone) => {
      const version = path.join(folder, recipe.version);
      if (!(await isWhole(version, recipe, alone)))
        await prepare(folder, version, recipe, alone, onDownloaded);
      await use(folder, recipe.version, alone);
      onInstalled();
    });
  }

  async function isWhole(version: string, recipe: ManagedRecipe, signal: AbortSignal): Promise<boolean> {
    try {
      const record = parseFields(
        (await readRegularFile(path.join(version, RECORD), MAX_RECORD_BYTES)).toString(),
      );
      if (record?.['version'] !== recipe.version || record['digest'] !== recipe.artifact.digest) return false;
      await verify(path.join(version, recipe.entry), signal);
      return true;
    } catch {
      signal.throwIfAborted();
      return false;
    }
  }

  async function prepare(
    folder: string,
    version: string,
    recipe: ManagedRecipe,
    signal: AbortSignal,
    onProgress: (share: number) => void,
  ): Promise<void> {
    const staging = await mkdtemp(path.join(folder, STAGING));
    try {
      const archive = path.join(staging, 'artifact.tgz');
      const payload = path.join(staging, 'payload');
      await mkdir(payload, { mode: 0o700 });
      await downloadFile(recipe.artifact, archive, { signal, fetch, onProgress }).catch(
        failStep('download', signal),
      );
      await unpackArchive(archive, payload, signal).catch(failStep('archive', signal));
      await linkEntry(payload, recipe);
      await verify(path.join(payload, recipe.entry), signal);
      const { digest, url } = recipe.artifact;
      const record = { version: recipe.version, digest, source: url };
      await writeFile(path.join(payload, RECORD), JSON.stringify(record), { flag: 'wx', mode: 0o600 });
      await flushFiles(payload, signal);
      // What is there is damaged, and would be in the way for ever.
      await rename(version, path.join(staging, 'damaged')).catch(() => {});
      await rename(payload, version);
    } finally {
      await rm(staging, { recursive: true, force: true });
    }
  }

  return Object.freeze({
    install,
    async tidy(setupId: LocalAgentInstallationId) {
      const folder = managedAgentFolder(await realpath(homedir), setupId);
      const left = await listLeftovers(folder).catch(() => []);
      if (left.length > 0) await withFolder(folder, new AbortController().signal, async () => {});
    },
  });
}

async function listLeftovers(folder: string): Promise<readonly string[]> {
  const names = await readdir(folder);
  return names.filter((name) => name.startsWith(STAGING) || name.startsWith(NEXT));
}

async function waitForLock(
  folder: string,
  signal: AbortSignal,
  onCompromised: () => void,
): Promise<() => Promise<void>> {
  const options = {
    ...LOCK,
    realpath: false,
    lockfilePath: path.join(folder, 'install.lock'),
    onCompromised,
  };
  for (const end = performance.now() + LOCK.stale + LOCK.update; ; await delay(500, undefined, { signal })) {
    try {
      return await lock(folder, options);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ELOCKED') throw error;
      if (performance.now() > end) throw new ActivationError('installation-busy', { cause: error });
    }
  }
}

async function linkEntry(payload: string, { binary, entry }: ManagedRecipe): Promise<void> {
  const program = path.join(payload, binary);
  const status = await lstat(program).catch(() => null);
  if (!status?.isFile()) throw new ActivationError('archive');
  await chmod(program, 0o755);
  if (binary !== entry) await symlink(binary, path.join(payload, entry));
}

/** The link changes in one step: there is always one version in use. */
async function use(folder: string, version: string, signal: AbortSignal): Promise<void> {
  const current = path.join(folder, 'current');
  const status = await lstat(current).catch(() => null);
  if (status && !status.isSymbolicLink()) throw new ActivationError('installation');
  const next = path.join(folder, `${NEXT}${randomUUID()}`);
  await symlink(version, next);
  signal.throwIfAborted();
  await rename(next, current);
}
