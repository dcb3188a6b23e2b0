/*
 * Keeps project icons on disk as one JSON index and a folder of PNG files named by their SHA-256
 * digests. Each change passes through a queue: it reads the index, stores a new picture if there
 * is one, writes the index, then deletes pictures that no project names any more. That order keeps
 * the index from naming a picture that was not yet written. Reads stay outside the queue, but like
 * changes they wait for the layout, which is prepared once and shared.
 */
import { createHash } from 'node:crypto';
import { chmod, mkdir, readdir, readFile, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { readRegularFile } from '#local-api/files/regular-file.ts';
import { replaceFile } from '#local-api/files/replace-file.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import type { ProjectAppearance } from '#shared/appearance/project-appearance.ts';
import {
  changeIndex,
  createEmptyIndex,
  parseProjectAppearanceIndex,
  requireProjectEmoji,
  requireProjectIdentity,
  type ProjectAppearanceIndex,
} from './project-appearance-index.ts';
import { buildProjectIconAssetUrl, requireAssetId } from './project-icon-address.ts';

/** The icons of projects, in a folder of their own: an index, and the pictures under the digests of their bytes. */
export interface ProjectAppearanceStore {
  readonly paths: Readonly<Record<'root' | 'assets' | 'index' | 'legacyIndex', string>>;
  /** Makes the folders and the index; every other operation does it first. */
  ensureLayout(): Promise<void>;
  /** One answer for each project, in the order in which they are first named. */
  list(projectIdentities: unknown): Promise<readonly ProjectAppearance[]>;
  /**
   * Expects a PNG that is already normalised; only its length and signature are checked here, not
   * its dimensions.
   */
  setIcon(projectIdentity: unknown, normalizedPng: Uint8Array): Promise<ProjectAppearance>;
  setEmoji(projectIdentity: unknown, emoji: unknown): Promise<ProjectAppearance>;
  resetIcon(projectIdentity: unknown): Promise<ProjectAppearance>;
  readAsset(assetId: unknown): Promise<Buffer<ArrayBuffer>>;
}

const MAX_NORMALIZED_ICON_BYTES = 4 * 1024 * 1024;
const MAX_LISTED_PROJECTS = 100;
const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
/**
 * The clean-up deletes only files with such names, so anything else in the folder is left alone.
 */
const ASSET_FILE_NAME = /^([0-9a-f]{64})\.png$/;

export function createProjectAppearanceStore({
  userDataPath,
  now = () => new Date(),
}: {
  readonly userDataPath: string;
  readonly now?: () => Date;
}): ProjectAppearanceStore {
  const root = path.resolve(userDataPath, 'project-appearance');
  const paths = Object.freeze({
    root,
    assets: path.join(root, 'assets'),
    index: path.join(root, 'index.json'),
    legacyIndex: path.join(root, 'index.v1.json'),
  });
  // All changes use the same key, even for different projects, because each one rewrites the whole
  // index. Two that overlapped would both start from the same state, and the later write would
  // undo the earlier.
  const queue = createKeyedQueue<'index'>();
  // Null until the first operation, and again after a failed preparation.
  let layout: Promise<void> | null = null;

  const assetPath = (assetId: string) => path.join(paths.assets, `${requireAssetId(assetId)}.png`);

  async function list(projectIdentities: unknown): Promise<readonly ProjectAppearance[]> {
    // The limit applies to the list as sent, before duplicates are removed.
    if (!Array.isArray(projectIdentities) || projectIdentities.length > MAX_LISTED_PROJECTS) {
      throw new TypeError('Project appearance identity list is invalid.');
    }
    // A Set keeps the order of insertion, which gives the promised order. One invalid identity
    // rejects the whole list.
    const identities = new Set(projectIdentities.map(requireProjectIdentity));
    const index = await readIndex();
    return [...identities].map((identity) => appearanceOf(index, identity));
  }

  async function setIcon(projectIdentity: unknown, png: Uint8Array): Promise<ProjectAppearance> {
    const identity = requireProjectIdentity(projectIdentity);
    if (!isBoundedPng(png)) throw new TypeError('Normalized Project icon must be a valid bounded PNG.');
    // The same bytes give the same id, so projects with the same picture share one file.
    const assetId = digestOf(png);
    return change(identity, { kind: 'asset', assetId, mediaType: 'image/png' }, async () => {
      const stored = await readFile(assetPath(assetId)).catch(allowMissing);
      // Nothing is written when the file already holds these bytes. A damaged file under the right
      // name differs and is replaced.
      if (!stored?.equals(png)) await replaceFile(assetPath(assetId), png, 0o600);
    });
  }

  async function setEmoji(projectIdentity: unknown, emoji: unknown): Promise<ProjectAppearance> {
    const identity = requireProjectIdentity(projectIdentity);
    // The emoji is checked while the arguments are built, so a bad one fails before anything
    // enters the queue.
    return change(identity, { kind: 'emoji', value: requireProjectEmoji(emoji) });
  }

  async function resetIcon(projectIdentity: unknown): Promise<ProjectAppearance> {
    return change(requireProjectIdentity(projectIdentity), null);
  }

  /** Only a picture whose bytes are those that its name promises. */
  async function readAsset(assetId: unknown): Promise<Buffer<ArrayBuffer>> {
    const filePath = assetPath(requireAssetId(assetId));
    await ensureLayout();
    const bytes = await readRegularFile(filePath, MAX_NORMALIZED_ICON_BYTES);
    // The digest is computed again from the bytes read, so a file altered on disk is refused
    // instead of being served under its old id.
    if (isBoundedPng(bytes) && digestOf(bytes) === assetId) return bytes;
    throw new Error('Stored Project icon is invalid.');
  }

  function change(
    identity: string,
    icon: Parameters<typeof changeIndex>[2],
    prepare?: () => Promise<void>,
  ): Promise<ProjectAppearance> {
    return queue.run('index', async () => {
      const index = await readIndex();
      // Resetting a project that has no icon writes nothing, so revision and time stay the same.
      if (icon === null && !Object.hasOwn(index.projects, identity)) return appearanceOf(index, identity);
      // Must run inside the queue. Written earlier, the new picture would be unnamed for a while,
      // and the clean-up of another change could delete it.
      await prepare?.();
      const changed = changeIndex(index, identity, icon, now().toISOString());
      await writeIndex(changed);
      // Comes after the index is written. Should the process stop in between, an unused picture is
      // left over, which the next change removes; the other order could leave the index naming a
      // deleted file.
      await removeUnreferencedAssets(changed);
      return appearanceOf(changed, identity);
    });
  }

  async function readIndex(): Promise<ProjectAppearanceIndex> {
    await ensureLayout();
    return parseProjectAppearanceIndex(JSON.parse(await readFile(paths.index, 'utf8')));
  }

  async function writeIndex(index: ProjectAppearanceIndex): Promise<void> {
    await replaceFile(paths.index, Buffer.from(`${JSON.stringify(index, null, 2)}\n`), 0o600);
  }

  /** Once; after a failure the next operation tries again. */
  function ensureLayout(): Promise<void> {
    // Callers that arrive during the preparation get the same promise, so the folders and the
    // index are not made twice at once.
    layout ??= prepareLayout().catch((error: unknown) => {
      layout = null;
      throw error;
    });
    return layout;
  }

  async function prepareLayout(): Promise<void> {
    await mkdir(paths.assets, { recursive: true, mode: 0o700 });
    // The mode given to mkdir does not affect folders that already exist, hence the chmod. Its
    // failure is ignored, because the store can work without it.
    await Promise.allSettled([chmod(paths.root, 0o700), chmod(paths.assets, 0o700)]);
    // An existing index is left as it is; the earlier one is read only when there is none.
    if ((await stat(paths.index).catch(allowMissing)) !== null) return;
    const legacyText = await readFile(paths.legacyIndex, 'utf8').catch(allowMissing);
    // The earlier file is converted but not deleted. If it cannot be parsed, the preparation fails
    // and no empty index takes its place.
    await writeIndex(
      legacyText === null
        ? createEmptyIndex(now().toISOString())
        : parseProjectAppearanceIndex(JSON.parse(legacyText)),
    );
  }

  async function removeUnreferencedAssets({ projects }: ProjectAppearanceIndex): Promise<void> {
    // Emoji records add null to the set, which does no harm, as it is only asked for strings. A
    // picture stays as long as one project still uses it.
    const used = new Set(
      Object.values(projects).map(({ icon }) => (icon.kind === 'asset' ? icon.assetId : null)),
    );
    const entries = await readdir(paths.assets, { withFileTypes: true });
    await Promise.all(
      entries.map(async (entry) => {
        const assetId = ASSET_FILE_NAME.exec(entry.name)?.[1];
        if (assetId === undefined || !entry.isFile() || used.has(assetId)) return;
        // With `force`, a file that has already disappeared is not an error.
        await rm(assetPath(assetId), { force: true });
      }),
    );
  }

  return Object.freeze({ paths, ensureLayout, list, setIcon, setEmoji, resetIcon, readAsset });
}

function appearanceOf({ projects }: ProjectAppearanceIndex, projectIdentity: string): ProjectAppearance {
  // Only own keys count. An identity such as `constructor` passes the pattern, and a plain lookup
  // would find the inherited function instead of no record.
  const record = Object.hasOwn(projects, projectIdentity) ? projects[projectIdentity] : undefined;
  if (!record) return Object.freeze({ projectIdentity, icon: null });
  const { icon, updatedAt } = record;
  return Object.freeze({
    projectIdentity,
    icon: Object.freeze(
      icon.kind === 'asset'
        ? { ...icon, updatedAt, url: buildProjectIconAssetUrl(icon.assetId) }
        : { ...icon, updatedAt },
    ),
  });
}

function isBoundedPng(bytes: Uint8Array): boolean {
  // The first eight bytes must be the PNG signature. Shorter input gives a shorter slice, which is
  // unequal, so empty input is refused without a check of its own.
  return (
    bytes.length <= MAX_NORMALIZED_ICON_BYTES && PNG_SIGNATURE.equals(bytes.subarray(0, PNG_SIGNATURE.length))
  );
}

function digestOf(bytes: Uint8Array): string {
  // Gives 64 lower-case hex digits, the form that the clean-up expects in file names.
  return createHash('sha256').update(bytes).digest('hex');
}
