/*
 * Takes signed viewer packs from two local files to an enabled entry in the store, and switches
 * them off or removes them again. An install verifies the signature over the archive, unpacks into
 * a staging folder, checks the manifest, renames the folder to its place and then writes the state
 * that makes the pack count. The state is read and written back as a whole, so the three
 * operations share one queue. A run that stops early leaves at worst files that the state doesn't
 * mention, which later runs clear away.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, open, readdir, rename } from 'node:fs/promises';
import path from 'node:path';
import type { ViewerPackManifest } from '#shared/plug-ins/viewer-pack-records.ts';
import { codedError, codeOf } from '#shared/coded-error.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import { explainedFailure } from '../files/explained-failure.ts';
import { readRegularFile } from '../files/regular-file.ts';
import {
  describePackFile,
  hashInventory,
  holdsInventory,
  sortInventory,
  type InventoryItem,
} from './pack-inventory.ts';
import {
  checkViewerPackEngineCompatibility,
  isValidViewerPackId,
  validateViewerPackManifest,
} from './pack-manifest.ts';
import type { PackHost } from './pack-registry.ts';
import type { PackRecord } from './pack-store.ts';
import { verifyPackageSignature } from './package-signature.ts';
import { invalidPack, readPackArchive } from './read-pack-archive.ts';
import { removeTree, sealTree } from './sealed-tree.ts';

export interface ViewerPackInstaller {
  installFromFiles(archivePath: string, signaturePath: string): Promise<InstalledPack>;
  /** Keeps the files. */
  disable(pluginId: string): Promise<{ readonly ok: boolean; readonly reason?: 'not-enabled' }>;
  uninstall(pluginId: string): Promise<{ readonly ok: true; readonly existed: boolean }>;
}

interface InstalledPack {
  readonly pluginId: string;
  readonly version: string;
  /** The version that it replaces. */
  readonly previous: string | null;
}

/**
 * 83,886,080 bytes. The archive is held in memory as one Buffer, so this also bounds what an
 * install loads before the signature has been verified.
 */
const MAX_ARCHIVE_BYTES = 80 * 2 ** 20;
const MAX_SIGNATURE_BYTES = 16 * 1024;
/**
 * Applies to the unpacked manifest, just before it is parsed.
 */
const MAX_MANIFEST_BYTES = 2 ** 20;

/** The only one who changes which packs there are; one change at a time. */
export function createViewerPackInstaller({
  store,
  hostVersion,
  trustedSigners,
}: PackHost): ViewerPackInstaller {
  // One key for the whole store, not one for each pack: two installs of different packs would
  // otherwise read the same state, and the later write would drop the earlier pack.
  const queue = createKeyedQueue<'packs'>();

  const installFromFiles = (archivePath: string, signaturePath: string) =>
    queue.run('packs', async () => {
      const [archive, envelope] = await Promise.all([
        readPackFile('archive', archivePath, MAX_ARCHIVE_BYTES),
        readPackFile('signature', signaturePath, MAX_SIGNATURE_BYTES),
      ]);
      // Comes before the first byte is unpacked, so an archive without a matching signature leaves
      // nothing on the disk.
      const { signer, packageSha256 } = verifyPackageSignature(archive, envelope, trustedSigners);
      await store.readState(); // the first time, this empties the quarantine
      // Made after the state has been read, or that first emptying could delete it. The random
      // name keeps it apart from a folder that an earlier run left behind.
      const staging = path.join(store.quarantine, `stage-${randomUUID()}`);
      try {
        const { inventory, manifest } = await extract(archive, staging);
        if (manifest.publisher !== signer.publisher) {
          throw invalidPack('Viewer Pack publisher does not match its trusted signing identity.');
        }
        const compatibility = checkViewerPackEngineCompatibility(manifest, hostVersion);
        if (!compatibility.ok) {
          const message = `Viewer Pack is incompatible with this MarroVek version (${compatibility.reason}).`;
          throw codedError('VIEWER_PACK_INCOMPATIBLE', message);
        }
        // The "await" matters: without it the "finally" below would start to delete the staging
        // folder while publish is still about to rename it.
        return await publish(staging, manifest, {
          version: manifest.version,
          contentHash: hashInventory(inventory),
          publisher: manifest.publisher,
          signerKeyId: signer.keyId,
          installedAt: new Date().toISOString(),
          sourceLabel: path.basename(archivePath),
          packageSha256,
          inventory,
        });
      } finally {
        // After a rename there is nothing left here. The folder is still there when a step failed
        // or when the same content was installed already. An error is swallowed so that it doesn't
        // hide the result or the first failure.
        await removeTree(staging).catch(() => {}); // the next start tries again
      }
    });

  async function publish(
    staging: string,
    { id, version }: ViewerPackManifest,
    pack: PackRecord,
  ): Promise<InstalledPack> {
    const { enabled, disabled } = await store.readState();
    // Takes this id out of the disabled packs, so that the one write below both enables the new
    // record and drops the old one.
    const { [id]: switchedOff, ...others } = disabled;
    const previous = enabled[id] ?? null;
    // A disabled pack still holds its id: its publisher counts when none is enabled. With no
    // earlier record the new publisher is compared with itself and passes.
    const owner = (previous ?? switchedOff)?.publisher ?? pack.publisher;
    if (owner !== pack.publisher) {
      const message = 'Another publisher’s Viewer Pack has this id. Remove it first.';
      throw codedError('VIEWER_PACK_OTHER_PUBLISHER', message);
    }
    const folder = store.contentFolder(id, pack);
    // Installing the same content again keeps a folder whose files still match. If one is changed,
    // missing or added, the whole folder is replaced, which also repairs a damaged pack.
    if (!(await holdsInventory(folder, pack.inventory))) {
      await removeTree(folder);
      // Makes the parent and not the folder itself, because the rename brings that along.
      await mkdir(path.dirname(folder), { recursive: true, mode: 0o700 });
      await rename(staging, folder);
    }
    // Runs for a folder that was there already too, since an earlier install may have stopped
    // between the rename and this step.
    await sealTree(folder);
    // The new hash joins after the write has succeeded. With 1.0.0 enabled and 1.1.0 coming,
    // success keeps both and removes older ones; a failed write keeps 1.0.0 and removes 1.1.0.
    // With no pack enabled the set holds undefined, which matches no folder.
    const kept = new Set([previous?.contentHash]);
    try {
      await store.writeState({ ...enabled, [id]: pack }, others);
      kept.add(pack.contentHash);
    } finally {
      await prune(store.pluginFolder(id), kept).catch(() => {}); // the next install tries again
    }
    // "previous" looks at enabled packs: switching a disabled one on again by an install gives
    // null.
    return { pluginId: id, version, previous: previous?.version ?? null };
  }

  const disable = (pluginId: string) =>
    queue.run('packs', async () => {
      assertPackId(pluginId);
      const { enabled, disabled } = await store.readState();
      const { [pluginId]: pack, ...others } = enabled;
      if (!pack) return { ok: false, reason: 'not-enabled' } as const;
      const disabledAt = new Date().toISOString();
      // The whole record moves over, so its publisher can still be compared when a pack with this
      // id is installed later.
      await store.writeState(others, { ...disabled, [pluginId]: { ...pack, disabledAt } });
      return { ok: true };
    });

  const uninstall = (pluginId: string) =>
    queue.run('packs', async () => {
      assertPackId(pluginId);
      const { enabled, disabled } = await store.readState();
      const { [pluginId]: pack, ...others } = enabled;
      const { [pluginId]: switchedOff, ...othersOff } = disabled;
      const existed = Boolean(pack ?? switchedOff);
      if (existed) await store.writeState(others, othersOff);
      // Follows the write, so a stop in between leaves files without a record and not a record
      // without files. It also runs when there was no record, to clear such leftovers.
      await removeTree(store.pluginFolder(pluginId));
      return { ok: true, existed } as const;
    });

  return Object.freeze({ installFromFiles, disable, uninstall });
}

async function readPackFile(what: string, filePath: string, maxBytes: number): Promise<Buffer> {
  try {
    return await readRegularFile(filePath, maxBytes);
  } catch (error) {
    const failure = explainedFailure(`Viewer Pack ${what} cannot be opened`, error);
    // A failure with a code keeps it, so that callers can tell what happened; one without becomes
    // an invalid pack with the same message.
    throw codeOf(failure) === null ? invalidPack(failure.message, error) : failure; // too large, or no file at all
  }
}

/**
 * The id becomes part of a path that may be deleted, so it is checked before the store is asked
 * for a folder.
 */
function assertPackId(id: string): void {
  if (!isValidViewerPackId(id)) throw new Error('Viewer Pack id is invalid.');
}

/** Every file reaches the disk before the pack gets a name there. */
async function extract(
  archive: Buffer,
  folder: string,
): Promise<{ readonly inventory: readonly InventoryItem[]; readonly manifest: ViewerPackManifest }> {
  const files: InventoryItem[] = [];
  let manifestBytes: Uint8Array | null = null;
  for await (const { path: name, bytes } of readPackArchive(archive)) {
    const target = path.join(folder, name);
    await mkdir(path.dirname(target), { recursive: true, mode: 0o700 });
    // "wx" fails if the file exists: an archive that names one path twice is refused instead of
    // the second entry replacing the first. That also holds for names that a file system without
    // case treats as one.
    const file = await open(target, 'wx', 0o600);
    try {
      await file.writeFile(bytes);
      await file.sync();
    } finally {
      await file.close();
    }
    files.push(describePackFile(name, bytes));
    if (name === 'manifest.json') manifestBytes = bytes;
  }
  if (manifestBytes === null) throw invalidPack('manifest.json missing from extracted inventory.');
  const manifest = parseManifest(manifestBytes);
  const { entry } = manifest.viewer;
  // The entry is already in its normal form here, so "pages\index.html" in the manifest finds
  // "pages/index.html" in the list.
  if (!files.some((file) => file.path === entry)) {
    throw invalidPack(`Package entry missing from inventory: ${entry}`);
  }
  // Sorted, so that the content hash doesn't depend on the order of the entries in the archive.
  return { inventory: sortInventory(files), manifest };
}

function parseManifest(bytes: Uint8Array): ViewerPackManifest {
  if (bytes.length > MAX_MANIFEST_BYTES) throw invalidPack('Invalid Viewer Pack manifest: too long');
  let value: unknown;
  try {
    value = JSON.parse(Buffer.from(bytes).toString('utf8'));
  } catch (error) {
    throw invalidPack('Invalid Viewer Pack manifest: no JSON', error);
  }
  const checked = validateViewerPackManifest(value);
  if (checked.ok) return checked.value;
  throw invalidPack(`Invalid Viewer Pack manifest: ${checked.errors.join(', ')}`);
}

/** Where folders can’t be flushed, a power failure may bring back the state before an update: its files stay. */
async function prune(pluginFolder: string, kept: ReadonlySet<string | undefined>): Promise<void> {
  // Goes through two levels, a folder for the version and in it one for each content hash.
  for (const version of await readdir(pluginFolder)) {
    const folder = path.join(pluginFolder, version);
    const hashes = await readdir(folder).catch(() => []);
    const old = hashes.filter((hash) => !kept.has(hash));
    for (const hash of old) await removeTree(path.join(folder, hash));
    // With A and B in the folder and B kept, one of two is old and the folder stays. If nothing is
    // kept, or the folder is empty or can't be listed, the counts are equal and it goes as a
    // whole.
    if (old.length === hashes.length) await removeTree(folder);
  }
}
