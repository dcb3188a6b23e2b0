/*
 * Packs a prepared release folder into one tar archive compressed with zstd and, given a private
 * key, writes the records that announce it. The archive comes first, because its size and digest
 * go into the release record. That record then enters the catalog and, signed, the file of the
 * latest release. Everything is written to the local disk below the given folder.
 */
import { createHash, createPrivateKey, createPublicKey, sign } from 'node:crypto';
import {
  createWriteStream,
  existsSync,
  globSync,
  mkdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { constants, createZstdCompress } from 'node:zlib';
import { pack } from 'tar-stream';
import { createDesktopArtifactDescriptor } from '#shared/desktop/artifact-contract.ts';
import {
  createDesktopBuildReleaseName,
  createDesktopBuildTag,
  type DesktopBuildInfo,
} from '#shared/desktop/desktop-build-identity.ts';
import {
  createDesktopImmutableReleasePrefix,
  createDesktopLatestReleasePrefix,
  createDesktopReleaseCatalogKey,
  DESKTOP_RELEASE_BUCKET,
} from '#shared/desktop/distribution-contract.ts';
import { createDesktopTargetFromProcess } from '#shared/desktop/platform-contract.ts';
import {
  LATEST_RELEASE_FILE,
  type PublishedRelease,
  type SignedRelease,
} from '#shared/updates/published-release.ts';

interface ReleaseOptions {
  /** Holds the folder `marrovek` with all that belongs to the release. */
  readonly folder: string;
  readonly identity: DesktopBuildInfo;
  /** From 1 to 19. */
  readonly compression: number;
  /** A file with the publisher's private key. Without it nobody learns of the release by himself. */
  readonly key?: string | undefined;
}

/**
 * Makes the archive of a release, which lies in the folder `marrovek-desktop` as on the server that installed copies
 * ask. Answers where it is.
 */
export async function publishRelease({
  folder,
  identity,
  compression,
  key,
}: ReleaseOptions): Promise<string> {
  const { channel, version, builtAt } = identity;
  const target = createDesktopTargetFromProcess(process);
  const tag = createDesktopBuildTag(identity);
  const bucket = path.join(folder, DESKTOP_RELEASE_BUCKET);
  const releaseFolder = createDesktopImmutableReleasePrefix({ releaseTag: tag, channel, target });
  const archive = path.join(bucket, releaseFolder, `marrovek-${version}-${target.id}.tar.zst`);
  // Must have ended before the size and the digest are taken below: both read the finished file.
  await compress(folder, archive, { compression, builtAt });
  if (key === undefined) return archive;

  const release: PublishedRelease = {
    channel,
    version,
    tag: String(tag),
    name: createDesktopBuildReleaseName(identity),
    builtAt,
    artifact: createDesktopArtifactDescriptor({
      target,
      kind: 'appimage',
      updateTrack: 'appimage',
      name: path.basename(archive),
      bytes: statSync(archive).size,
      sha256: createHash('sha256').update(readFileSync(archive)).digest('hex'),
      security: { kind: 'linux' },
    }),
  };
  const catalog = path.join(bucket, createDesktopReleaseCatalogKey({ channel, target }));
  const earlier: readonly PublishedRelease[] = existsSync(catalog) ? readJson(catalog) : [];
  // The newest stands first, and an entry with the same tag gives way: publishing `a` again over
  // `[b, a]` gives `[a, b]`, not a second `a`.
  writeJson(catalog, [release, ...earlier.filter((other) => other.tag !== tag)]);
  const latest = path.join(
    bucket,
    createDesktopLatestReleasePrefix({ channel, target }),
    LATEST_RELEASE_FILE,
  );
  writeJson(latest, signRelease(release, key)); // last: from now on installed copies want all the rest
  return archive;
}

async function compress(
  folder: string,
  archive: string,
  { compression, builtAt }: { compression: number; builtAt: string },
): Promise<void> {
  mkdirSync(path.dirname(archive), { recursive: true });
  const tar = pack();
  const packer = createZstdCompress({ params: { [constants.ZSTD_c_compressionLevel]: compression } });
  // Begins before there are entries, so that data flow on to the disk while the loop still adds
  // files.
  const done = pipeline(tar, packer, createWriteStream(archive));
  const files = globSync('marrovek/**', { cwd: folder, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  for (const { parentPath, name } of files) {
    const file = path.join(parentPath, name);
    // Only the owner's right to execute counts, whatever else the file had on this machine: 0o700
    // becomes 0o755, and 0o600 becomes 0o644.
    const mode = (statSync(file).mode & 0o100) === 0 ? 0o644 : 0o755;
    // Names start with `marrovek/`, since they are relative to the folder around it. Each entry
    // bears the time of the build, not that of its copy on the disk.
    const header = { name: path.relative(folder, file), mode, mtime: new Date(builtAt) };
    await new Promise<void>((resolve, reject) => {
      tar.entry(header, readFileSync(file), (error) => (error ? reject(error) : resolve()));
    });
  }
  // Ends the tar stream. Without it the pipeline would wait for more entries, and `done` would
  // never settle.
  tar.finalize();
  await done;
}

function signRelease(release: PublishedRelease, keyFile: string): SignedRelease {
  const text = JSON.stringify(release);
  // The signature covers exactly these bytes, so the release travels as this text and not as an
  // object: written anew, it might differ in order or spacing. With null, the type of the key
  // decides the digest.
  const signature = sign(null, Buffer.from(text), createPrivateKey(readFileSync(keyFile)));
  return { release: text, signature: signature.toString('base64') };
}

/** As the settings of a release name it. */
export function readPublicKey(keyFile: string): string {
  // The file holds the private key, from which the public one is derived. Packing looks for this
  // exact string among the update keys of the settings.
  const key = createPublicKey(createPrivateKey(readFileSync(keyFile)));
  return key.export({ format: 'der', type: 'spki' }).toString('base64');
}

export function readJson(file: string) {
  return JSON.parse(readFileSync(file, 'utf8'));
}

export function writeJson(file: string, value: object): void {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, `${JSON.stringify(value, null, 2)}\n`);
}
