import {
  accessSync,
  closeSync,
  constants,
  existsSync,
  fsyncSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { mkdir, mkdtemp, readdir, rename, rm, statfs } from 'node:fs/promises';
import path from 'node:path';
import { downloadFile } from '#local-api/downloads/download-file.ts';
import { flushFiles } from '#local-api/downloads/flush-files.ts';
import { unpackArchive } from '#local-api/downloads/unpack-archive.ts';
import { codedError, type Failure } from '#shared/coded-error.ts';
import { describeError } from '#shared/describe-error.ts';
import type { PublishedRelease } from '#shared/updates/published-release.ts';

/*
 * An installed application lies in a folder of its own, each version in one beside the others:
 *
 *     marrovek     starts the version in use     current          its name
 *     1.4.1/       the one before                trial            the name of that, until a new one has shown a window
 *     1.4.2/       the one in use                refused          a version that never did
 *     .staging-x7Gd2k/                           what is half done; the next download removes it
 *
 * Nothing in the folder of a version ever changes: a running application reads from it what it needs later.
 */
export interface InstalledVersions {
  /** Starts the version in use, also when that is another one. */
  readonly starter: string;
  /** Why this application can't replace itself; null when it can. */
  findObstacle(): Failure | null;
  /** Puts a release beside the version in use. Whenever it is interrupted, the next call ends well. */
  prepare(release: PublishedRelease, url: string, progress: PreparationProgress): Promise<void>;
  /** The next start is one of this version. Returns at once, so that nothing can come between it and the end. */
  switchTo(version: string): void;
  /** A window is there: this version stays. If it took the place of a new one that has just failed, that is refused. */
  confirm(): void;
  /** Never showed a window on this computer. */
  isRefused(version: string): boolean;
}

interface PreparationProgress {
  readonly signal: AbortSignal;
  /** Which part of the download is there, from 0 to 1. */
  readonly onProgress: (share: number) => void;
}

const STAGING = '.staging-';
/** Unpacked, a release takes four times its archive. */
const SPACE_TIMES = 5;

export function createInstalledVersions(applicationFolder: string): InstalledVersions {
  const home = path.dirname(applicationFolder);
  const own = path.basename(applicationFolder);
  const place = (name: string) => path.join(home, name);

  function read(name: string): string | null {
    try {
      return readFileSync(place(name), 'utf8').trim();
    } catch {
      return null;
    }
  }

  /** A record is whole or not there, also after a power cut; and what was renamed before it is there as well. */
  function write(name: string, text: string): void {
    writeFileSync(place(`${name}.new`), `${text}\n`, { flush: true });
    renameSync(place(`${name}.new`), place(name));
    const folder = openSync(home, 'r');
    try {
      fsyncSync(folder);
    } finally {
      closeSync(folder);
    }
  }

  /** All but the wanted version, the one in use, the one before and those that run. */
  async function tidy(wanted: string): Promise<void> {
    const kept = new Set([own, wanted, read('current'), read('trial')]);
    for (const name of await readdir(home)) {
      const isOld = /^\d+\.\d+\.\d+/.test(name) && !kept.has(name) && hasIdleProgram(name);
      // Half deleted, it would no longer be known.
      if (isOld) await rename(place(name), place(STAGING + name));
    }
    for (const name of await readdir(home)) {
      if (name.startsWith(STAGING)) await rm(place(name), { recursive: true, force: true });
    }
  }

  /**
   * False for a folder that somebody keeps here, named by a date, and for a version in which another account still works:
   * the system lets nobody write to a program that runs.
   */
  function hasIdleProgram(name: string): boolean {
    try {
      closeSync(openSync(place(`${name}/node`), 'r+'));
      return true;
    } catch {
      return false;
    }
  }

  async function prepare(
    { version, artifact }: PublishedRelease,
    url: string,
    { signal, onProgress }: PreparationProgress,
  ): Promise<void> {
    await tidy(version);
    if (existsSync(place(version))) return; // it became whole in one step
    const { bavail, bsize } = await statfs(home);
    if (bavail * bsize < artifact.bytes * SPACE_TIMES) {
      throw codedError('UPDATE_NEEDS_SPACE', 'There is not enough space on the disk for the update.');
    }
    const staging = await mkdtemp(place(STAGING));
    try {
      const archive = path.join(staging, artifact.name);
      const payload = path.join(staging, 'payload');
      await mkdir(payload);
      const digest = Buffer.from(artifact.sha256, 'hex').toString('base64');
      await downloadFile({ url, algorithm: 'sha256', digest }, archive, {
        signal,
        fetch,
        maxBytes: artifact.bytes,
        onProgress,
      }).catch((error: unknown) => {
        // The disk and the check of the file name what they have found; a line that breaks does not.
        if (signal.aborted || 'code' in Object(error)) throw error;
        throw codedError(
          'UPDATES_UNREACHABLE',
          `The update can’t be downloaded: ${describeError(error)}`,
          error,
        );
      });
      await unpackArchive(archive, payload, signal);
      await flushFiles(payload, signal);
      await rename(path.join(payload, 'marrovek'), place('marrovek.new'));
      await rename(path.join(payload, version), place(version));
    } finally {
      await rm(staging, { recursive: true, force: true });
    }
  }

  return Object.freeze({
    starter: place('marrovek'),
    findObstacle() {
      if (read('current') === null) {
        return {
          code: 'UPDATES_NOT_INSTALLED',
          message: 'Auto updates are disabled: this copy was not installed from a release.',
        };
      }
      try {
        accessSync(home, constants.W_OK);
        return null;
      } catch {
        return {
          code: 'UPDATES_FORBIDDEN',
          message: 'Auto updates are disabled: you may not change the folder of this application.',
        };
      }
    },
    prepare,
    switchTo(version: string) {
      write('trial', own);
      write('current', version);
      try {
        renameSync(place('marrovek.new'), place('marrovek'));
      } catch {
        // the present one starts every version
      }
    },
    confirm() {
      if (read('trial') === null) return;
      const tried = read('current');
      if (tried !== null && tried !== own) {
        // Another account may still work in the version before: that says nothing about the new one.
        if (tried !== process.env['MARROVEK_FAILED_VERSION']) return;
        write('refused', tried);
        write('current', own);
      }
      rmSync(place('trial'));
    },
    isRefused: (version: string) => read('refused') === version,
  });
}
