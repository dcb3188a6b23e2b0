import { hash } from 'node:crypto';
import type { Stats } from 'node:fs';
import { stat } from 'node:fs/promises';
import { codeOf } from '#shared/coded-error.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import { decodeText } from './decode-text.ts';
import { explained } from './explained-failure.ts';
import type { FileMark } from './file-mark.ts';
import { MAX_EDITOR_BYTES, MAX_LOCAL_FILE_BYTES } from '#shared/files/file-size-limits.ts';
import { bringLateWrites, type ChangeText } from './late-writes.ts';
import { holdsBytes, readRegularFile } from './regular-file.ts';
import { replaceFile, versionConflict } from './replace-file.ts';

/** "sha256:" and the digest of a file's exact bytes. Who saves names the version that was edited. */
type FileVersion = string;

export interface SavedFile {
  readonly version: FileVersion;
  readonly mark: FileMark;
}

interface SavedBytes {
  readonly version: FileVersion;
  readonly bytes: Uint8Array;
}

const FILE_VERSION = /^sha256:[0-9a-f]{64}$/;
const PERMISSION_BITS = 0o777;

export function getWorkspaceFileVersion(bytes: Uint8Array): FileVersion {
  return `sha256:${hash('sha256', bytes, 'hex')}`;
}

/** Null means that the save replaces whatever the file holds. */
export function normalizeExpectedWorkspaceVersion(value: unknown): FileVersion | null {
  if (value === undefined || value === null || value === '') return null;
  if (typeof value === 'string' && FILE_VERSION.test(value)) return value;
  throw new Error('Expected file version is invalid.');
}

const writes = createKeyedQueue<string>();

/**
 * Runs `write` after all earlier writes of the same file, whichever window they came from and however they ended. What
 * reads a text while somebody types takes its turn here too: cloud drives may lose a file that is opened in the moment
 * in which a save replaces it.
 */
export const serializeWorkspaceWrite = writes.run;

export const getFilesBeingWritten = writes.busyKeys;

/**
 * What was saved last. Mostly the next save replaces just that, and comparing takes a tenth of the time of a digest.
 */
let lastSave: SavedBytes | null = null;

/**
 * Replaces the file's content in one step. Fails with the code `WORKSPACE_VERSION_CONFLICT`, and leaves the file alone,
 * when it does not hold the expected version. `assertReplaceable` may refuse the bytes that would be lost.
 * `content` stays as it is from now on.
 */
export async function writeWorkspaceFileAtomic(
  filePath: string,
  content: Uint8Array,
  status: Pick<Stats, 'mode' | 'uid' | 'gid'>,
  expected: FileVersion | null,
  assertReplaceable?: (bytes: Uint8Array) => void,
): Promise<SavedFile> {
  let version = '';
  let replaced: Uint8Array | null = null;
  const mark = await replaceFile(filePath, content, status.mode & PERMISSION_BITS, {
    owner: status,
    notices: expected === null ? 'moves' : 'moves and writes',
    whileFlushing() {
      version = getWorkspaceFileVersion(content);
    },
    async beforeReplacing() {
      if (expected === null && !assertReplaceable) return;
      // At the last moment: writing took time, and another program may have saved meanwhile.
      replaced = await assertWorkspaceFileVersion(filePath, expected);
      assertReplaceable?.(replaced);
    },
    async afterReplacing(old, putBack) {
      const held = putBack ?? replaced;
      if (held) await bringLateWrites(old, held, changeText).catch(() => {}); // the folder may have gone since
    },
  });
  if (content.length <= MAX_EDITOR_BYTES) lastSave = { version, bytes: content };
  return { version, mark };
}

const changeText: ChangeText = (filePath, change) =>
  serializeWorkspaceWrite(filePath, async () => {
    const status = await stat(filePath);
    const bytes = await readRegularFile(filePath, MAX_EDITOR_BYTES);
    const text = decodeText(bytes);
    const changed = text === null ? null : change(text);
    if (changed === null || changed === text) return true;
    const saved = writeWorkspaceFileAtomic(
      filePath,
      Buffer.from(changed),
      status,
      getWorkspaceFileVersion(bytes),
    );
    return saved.then(
      () => true,
      (error: unknown) => {
        if (codeOf(error) === 'WORKSPACE_VERSION_CONFLICT') return false;
        throw error;
      },
    );
  });

/** The bytes that the file holds. Without an expected version, any will do. */
export async function assertWorkspaceFileVersion(
  filePath: string,
  expected: FileVersion | null,
): Promise<Uint8Array> {
  const { bytes, version } = await explained('Unable to verify file version', readSaved(filePath));
  if (expected === null || version === expected) return bytes;
  throw versionConflict();
}

async function readSaved(filePath: string): Promise<SavedBytes> {
  const known = lastSave;
  if (known && (await holdsBytes(filePath, known.bytes))) return known;
  const bytes = await readRegularFile(filePath, MAX_LOCAL_FILE_BYTES);
  return { version: getWorkspaceFileVersion(bytes), bytes };
}
