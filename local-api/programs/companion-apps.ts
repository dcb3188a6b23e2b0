/*
 * Looks through the application folders of macOS and answers for each identity whether its bundle
 * is there. `inspect` starts `findBundles`, which reads one bundle after another, and races it
 * against the time limit and the caller's signal. Absence is claimed only after a complete search:
 * a bundle that fails or a folder that is too full leaves the missing ones 'unknown', and giving
 * up discards even what was found. The calls to one port share the count of running scans.
 */
import { constants } from 'node:fs';
import { access, lstat, opendir } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { runBoundedProcessProbe } from './process-probe.ts';

interface CompanionIdentity {
  readonly id: string;
  readonly bundleId: string;
}

interface CompanionObservation {
  readonly companionId: string;
  /** "unknown" when not everything could be looked at: that is no absence. */
  readonly status: 'present' | 'not-found' | 'unknown' | 'unsupported';
}

/** Tells which applications are installed, without starting one or reading its data. */
export interface CompanionAppPort {
  readonly nodePlatform: string;
  /** One observation for each identity, in the same order. Never fails. */
  inspect(
    identities: readonly CompanionIdentity[],
    options?: { signal?: AbortSignal },
  ): Promise<readonly CompanionObservation[]>;
}

type ReadMetadata = (file: string, signal: AbortSignal) => Promise<unknown>;

const INSPECTION_MS = 3_000;
const METADATA_MS = 500;
const MAX_INSPECTIONS = 2;
const MAX_ENTRIES = 256;
const MAX_METADATA_BYTES = 128 * 1024;

export function createCompanionAppPort({
  nodePlatform = process.platform,
  roots = ['/Applications', path.join(homedir(), 'Applications')],
  readMetadata = readPropertyList,
  timeoutMs = INSPECTION_MS,
}: {
  nodePlatform?: string;
  roots?: readonly string[];
  readMetadata?: ReadMetadata;
  timeoutMs?: number;
} = {}): CompanionAppPort {
  let running = 0;

  const inspect: CompanionAppPort['inspect'] = async (identities, { signal } = {}) => {
    const answerAll = (status: CompanionObservation['status']) =>
      identities.map(({ id }) => ({ companionId: id, status }));
    if (nodePlatform !== 'darwin') return answerAll('unsupported');
    // Nobody queues here: with two scans running the answer comes at once. Nothing is awaited
    // between this check and the increment below, so the count cannot pass the limit.
    if (running === MAX_INSPECTIONS || signal?.aborted) return answerAll('unknown');

    const timeout = AbortSignal.timeout(timeoutMs);
    const ended = signal ? AbortSignal.any([signal, timeout]) : timeout;
    running += 1; // until the scan has really ended: the file system may not be interruptible
    const scan = findBundles(roots, new Set(identities.map(({ bundleId }) => bundleId)), readMetadata, ended);
    // Never rejects, so a scan that fails after losing the race leaves no unhandled rejection. One
    // that hangs keeps its place although its caller has been answered.
    const result = scan.catch(() => null).finally(() => void (running -= 1));
    const gaveUp = new Promise<null>((resolve) => {
      ended.addEventListener('abort', () => resolve(null), { once: true });
    });
    const found = await Promise.race([result, gaveUp]);
    if (found === null) return answerAll('unknown');
    const missing = found.complete ? 'not-found' : 'unknown';
    return identities.map(({ id, bundleId }) => ({
      companionId: id,
      status: found.bundleIds.has(bundleId) ? 'present' : missing,
    }));
  };

  return Object.freeze({ nodePlatform, inspect });
}

async function findBundles(
  roots: readonly string[],
  wanted: ReadonlySet<string>,
  readMetadata: ReadMetadata,
  signal: AbortSignal,
): Promise<{ readonly bundleIds: ReadonlySet<string>; readonly complete: boolean }> {
  const bundleIds = new Set<string>();
  let complete = true;
  for (const root of roots) {
    try {
      let entries = 0;
      for await (const entry of await opendir(root)) {
        signal.throwIfAborted();
        // Stands before the count, so that a search that has found all it wants is not marked
        // incomplete by the entries left over.
        if (bundleIds.size === wanted.size) break;
        // Plain files count too, and each root counts afresh: the 257th entry ends the search
        // there.
        if ((entries += 1) > MAX_ENTRIES) {
          complete = false;
          break;
        }
        if (!entry.isDirectory() || !entry.name.endsWith('.app')) continue;
        const bundleId = await readBundleId(path.join(root, entry.name), wanted, readMetadata, signal).catch(
          () => void (complete = false),
        );
        if (bundleId) bundleIds.add(bundleId);
      }
    } catch (error) {
      // A cancelled search must fail as a whole, not pass for one bad root. A root that does not
      // exist counts as searched and leaves the result complete.
      signal.throwIfAborted();
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') complete = false;
    }
  }
  return { bundleIds, complete };
}

/** Null for another application. Fails for a bundle that cannot be read or could not run. */
async function readBundleId(
  bundle: string,
  wanted: ReadonlySet<string>,
  readMetadata: ReadMetadata,
  signal: AbortSignal,
): Promise<string | null> {
  const file = path.join(bundle, 'Contents/Info.plist');
  const { size } = await requireFile(file);
  if (size > MAX_METADATA_BYTES) throw new Error('The metadata of the application is too long.');
  // `Object` turns null into an empty object, which then counts as another application instead of
  // failing when it is taken apart.
  const metadata: { CFBundleIdentifier?: unknown; CFBundleExecutable?: unknown } = Object(
    await readMetadata(file, signal),
  );
  const { CFBundleIdentifier: bundleId, CFBundleExecutable: program } = metadata;
  // Comes before the look at the program, so that a foreign application with a faulty one does not
  // make the search incomplete.
  if (typeof bundleId !== 'string' || !wanted.has(bundleId)) return null;
  // Only a bare name of 1 to 160 characters passes, so the path below stays in `Contents/MacOS`:
  // '..' and 'a/b' are refused, '...' is not.
  if (typeof program !== 'string' || !/^(?!\.{1,2}$)[^/\\\0]{1,160}$/.test(program)) {
    throw new Error('The application names no program.');
  }
  const executable = path.join(bundle, 'Contents/MacOS', program);
  await requireFile(executable);
  await access(executable, constants.X_OK);
  return bundleId;
}

async function requireFile(file: string) {
  // Does not follow links, so linked metadata or a linked program is refused.
  const status = await lstat(file);
  if (!status.isFile()) throw new Error('This is no regular file.');
  return status;
}

async function readPropertyList(file: string, signal: AbortSignal): Promise<unknown> {
  // Without `-o -` the tool would write the converted text over the application's own file.
  const args = ['-convert', 'json', '-o', '-', '--', file];
  const limits = { maxOutputBytes: MAX_METADATA_BYTES, timeoutMs: METADATA_MS };
  const { stdout } = await runBoundedProcessProbe('/usr/bin/plutil', args, { ...limits, signal });
  return JSON.parse(stdout);
}
