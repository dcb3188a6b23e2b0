/*
 * Tells which enabled packs can be used and hands out their files. A snapshot goes through the
 * enabled records, reads each manifest and sorts the packs into contributions and unusable ones
 * with a reason. Manifests and single files take the same path: the record is checked against its
 * own hash, the file must be in the inventory, and its bytes must match the hash there. Snapshots
 * and record checks are remembered by object identity, so both depend on the store giving new
 * objects when something changes.
 */
import { codedError } from '#shared/coded-error.ts';
import type {
  UnusableViewerPack,
  ViewerPackContribution,
  ViewerPackContributionSnapshot,
} from '#shared/plug-ins/viewer-pack-records.ts';
import { hashInventory, readInventoryFile } from './pack-inventory.ts';
import {
  checkViewerPackEngineCompatibility,
  isValidViewerPackId,
  isValidViewerPackVersion,
  normalizePackRelativePath,
  validateViewerPackManifest,
} from './pack-manifest.ts';
import type { PackRecord, PackState, ViewerPackStore } from './pack-store.ts';
import type { TrustedSigner } from './trusted-signers.ts';

export interface ViewerPackRegistry {
  /** The same object until the packs change. */
  getContributionSnapshot(): Promise<ViewerPackContributionSnapshot>;
  /**
   * A file of an installed pack, as it was signed; fails for anything else, and with the code `VIEWER_PACK_DAMAGED` for one
   * that has been changed since then.
   */
  readPackageFile(pluginId: string, contentHash: string, relativePath: string): Promise<Uint8Array>;
}

/**
 * What both the installer and the registry are built from, so that they work on one store and
 * judge by the same signers and host version.
 */
export interface PackHost {
  readonly store: ViewerPackStore;
  /** That of the application. */
  readonly hostVersion: string;
  readonly trustedSigners: readonly TrustedSigner[];
}

/** Reads what is installed. Neither the records on the disk nor the files are trusted: each is checked when it is used. */
export function createViewerPackRegistryService({
  store,
  hostVersion,
  trustedSigners,
}: PackHost): ViewerPackRegistry {
  // Records that have passed assertSound, so that the hash over the inventory isn't worked out
  // again for each file. A record read anew is another object and is checked again; the weak set
  // doesn't keep old ones alive.
  const sound = new WeakSet<PackRecord>();
  let latest: {
    readonly state: PackState;
    readonly snapshot: Promise<ViewerPackContributionSnapshot>;
  } | null = null;

  // The key must still be in the list and belong to the same publisher. An unknown key gives
  // undefined, which equals no publisher.
  const isTrusted = ({ signerKeyId, publisher }: PackRecord) =>
    trustedSigners.find(({ keyId }) => keyId === signerKeyId)?.publisher === publisher;

  async function getContributionSnapshot(): Promise<ViewerPackContributionSnapshot> {
    const state = await store.readState();
    // Stores the promise and not its result, so callers that arrive during the inspection wait for
    // the same one instead of starting another.
    if (latest?.state !== state) latest = { state, snapshot: takeSnapshot(state) };
    return latest.snapshot;
  }

  async function takeSnapshot({ sequence, enabled }: PackState): Promise<ViewerPackContributionSnapshot> {
    const contributions: ViewerPackContribution[] = [];
    const unusable: UnusableViewerPack[] = [];
    // Sorted by id, so the order doesn't depend on when a pack was installed.
    for (const pluginId of Object.keys(enabled).toSorted()) {
      const record = enabled[pluginId]!;
      const found = await inspectPack(pluginId, record);
      // A string is the reason why the pack can't be used, an object is its contribution.
      if (typeof found !== 'string') contributions.push(found);
      else {
        const { publisher, version } = record;
        unusable.push({ pluginId, publisher, version, reason: found });
      }
    }
    return { sequence, generatedAt: new Date().toISOString(), contributions, unusable };
  }

  async function inspectPack(
    pluginId: string,
    record: PackRecord,
  ): Promise<ViewerPackContribution | UnusableViewerPack['reason']> {
    // Comes before the files are read: a pack whose signer has gone is "revoked", even if its
    // files are damaged too.
    if (!isTrusted(record)) return 'revoked';
    const { version, contentHash, publisher, installedAt } = record;
    try {
      // Checks the hash of the manifest alone. Damage to another file shows when that file is
      // read.
      const bytes = await readFile(pluginId, record, 'manifest.json');
      const checked = validateViewerPackManifest(JSON.parse(Buffer.from(bytes).toString('utf8')));
      // Another version of the application took it.
      if (!checked.ok || !checkViewerPackEngineCompatibility(checked.value, hostVersion).ok) {
        return 'incompatible';
      }
      const { viewer, formats, permissions, ...manifest } = checked.value;
      // The state and the manifest were stored separately, so the id, version and publisher in
      // both have to agree.
      if (manifest.id !== pluginId || manifest.version !== version || manifest.publisher !== publisher) {
        return 'damaged';
      }
      // Validation has made sure of at least one format. The first one gives the pack its label.
      const { label } = formats[0]!;
      return {
        pluginId,
        publisher,
        version,
        label,
        enabled: true,
        contentHash,
        viewer,
        formats,
        permissions,
        installedAt,
      };
    } catch (error) {
      // The error ends here, so one broken pack doesn't keep the others out of the snapshot.
      console.warn(`The viewer pack ${pluginId} can’t be used:`, error);
      return 'damaged';
    }
  }

  async function readPackageFile(
    pluginId: string,
    contentHash: string,
    relativePath: string,
  ): Promise<Uint8Array> {
    const record = (await store.readState()).enabled[pluginId];
    // Also refuses a pack that is disabled or unknown, as there is no record then. After an
    // update, a caller with the old hash gets an error and not a mix of files from two versions.
    if (record?.contentHash !== contentHash) throw new Error('Viewer Pack content hash mismatch.');
    // Asked again for each read, since a snapshot may have been taken long before.
    if (!isTrusted(record)) throw new Error('Viewer Pack signer is no longer trusted.');
    return readFile(pluginId, record, relativePath);
  }

  async function readFile(pluginId: string, record: PackRecord, relativePath: string): Promise<Uint8Array> {
    // Throws for a bad record, so the line below isn't reached and the next read checks it again.
    if (!sound.has(record)) assertSound(pluginId, record);
    sound.add(record);
    const place = normalizePackRelativePath(relativePath);
    if (!place.ok) throw new Error(`Rejected package path (${place.reason}).`);
    // The inventory decides and not the folder: a file that was added on the disk later isn't
    // found.
    const item = record.inventory.find(({ path }) => path === place.path);
    if (!item) throw new Error('Package asset is not in the signed install inventory.');
    // Errors in reading or in the hash get the code for damage; the refusals above have none.
    return readInventoryFile(store.contentFolder(pluginId, record), item).catch((error: unknown) => {
      throw codedError('VIEWER_PACK_DAMAGED', 'The files of the viewer pack were changed.', error);
    });
  }

  return Object.freeze({ getContributionSnapshot, readPackageFile });
}

/**
 * The id and version are checked because they come from stored data and help to find the folder,
 * the paths because they are joined to it.
 */
function assertSound(pluginId: string, { version, contentHash, inventory }: PackRecord): void {
  if (!isValidViewerPackId(pluginId)) throw new Error('Viewer Pack id is invalid.');
  if (!isValidViewerPackVersion(version)) throw new Error('Viewer Pack version is invalid.');
  if (!inventory.every(({ path }) => normalizePackRelativePath(path).ok)) {
    throw new Error('Viewer Pack inventory path is invalid.');
  }
  // The hash covers path, size and sum of each item in their stored order, so moving two items is
  // noticed as well as changing one.
  if (hashInventory(inventory) !== contentHash) {
    throw new Error('Viewer Pack inventory content hash is invalid.');
  }
}
