import { isUtf8 } from 'node:buffer';
import { stat } from 'node:fs/promises';
import { codedError } from '#shared/coded-error.ts';
import { fieldsOf } from '#shared/fields.ts';
import { applyTextChange } from '#shared/files/text-change.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import { explained } from '../files/explained-failure.ts';
import { MAX_EDITOR_BYTES, MAX_LOCAL_FILE_BYTES } from '#shared/files/file-size-limits.ts';
import { resolveExistingWorkspacePath, resolveWorkspacePath } from '../files/path-policy.ts';
import { inHeldFolder } from '../files/held-folder.ts';
import { assertNotProtected, findWriteObstacle } from '../files/write-protection.ts';
import {
  assertWorkspaceFileVersion,
  normalizeExpectedWorkspaceVersion,
  serializeWorkspaceWrite,
  writeWorkspaceFileAtomic,
  type SavedFile,
} from '../files/versioned-write.ts';

interface SaveOptions {
  /** The version that was edited. Without one, the save replaces whatever the file holds. */
  readonly expectedVersion?: unknown;
}

interface SavedText extends SavedFile {
  /** What the file held until then. */
  readonly replaced: Uint8Array;
}

/**
 * The text that a change makes of one version of the file. Fails with the code `WORKSPACE_VERSION_CONFLICT` when the file
 * holds another one.
 */
export async function editWorkspaceText(
  rootPath: string,
  relativePath: string,
  change: unknown,
  version: unknown,
): Promise<string> {
  const { from, to, insert } = fieldsOf(change);
  const expected = normalizeExpectedWorkspaceVersion(version);
  if (typeof from !== 'number' || typeof to !== 'number' || typeof insert !== 'string' || expected === null) {
    throw new Error('File content must be text.');
  }
  const filePath = await resolveInOrder(rootPath, relativePath);
  const bytes = await assertWorkspaceFileVersion(filePath, expected);
  const text = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString();
  return applyTextChange(text, { from, to, insert });
}

/** Saves the text of an existing file; it never creates one. */
export async function writeWorkspaceTextFile(
  rootPath: string,
  relativePath: string,
  content: string,
  { expectedVersion }: SaveOptions = {},
): Promise<SavedText> {
  const resolving = resolveInOrder(rootPath, relativePath);
  const bytes = Buffer.from(content); // while the disk answers
  const filePath = await resolving;
  if (bytes.length > MAX_EDITOR_BYTES)
    throw codedError('TOO_LARGE_TO_EDIT', 'File is too large to edit in MarroVek Desktop.');
  let replaced: Uint8Array = new Uint8Array();
  const saved = await save(filePath, bytes, expectedVersion, (old) => {
    assertEditable(old);
    replaced = old;
  });
  return { ...saved, replaced };
}

/** Saves the bytes of an office document over the existing file. */
export async function writeWorkspaceBinaryFile(
  rootPath: string,
  relativePath: string,
  content: Uint8Array<ArrayBuffer>,
  { expectedVersion }: SaveOptions = {},
): Promise<SavedFile> {
  const filePath = await resolveInOrder(rootPath, relativePath);
  if (content.length > MAX_LOCAL_FILE_BYTES) throw new Error('Office file is too large to save.');
  return save(filePath, content, expectedVersion);
}

const lookUps = createKeyedQueue<string>();

/** The disk may answer the later of two saves first; in the order of the calls, the newer text wins. */
function resolveInOrder(rootPath: string, relativePath: string): Promise<string> {
  const filePath = resolveWorkspacePath(rootPath, relativePath);
  return lookUps.run(filePath, () => resolveExistingWorkspacePath(rootPath, relativePath));
}

async function save(
  filePath: string,
  content: Uint8Array<ArrayBuffer>,
  expectedVersion: unknown,
  assertReplaceable?: (bytes: Uint8Array) => void,
): Promise<SavedFile> {
  const expected = normalizeExpectedWorkspaceVersion(expectedVersion);
  return serializeWorkspaceWrite(filePath, async () => {
    const obstacle = findWriteObstacle(filePath);
    const status = await explained('Unable to write file', stat(filePath));
    if (assertReplaceable && status.isDirectory()) throw new Error('Selected path is a folder.');
    if (!status.isFile()) throw new Error('Selected path is not a regular file.');
    assertNotProtected(status, await obstacle);
    return inHeldFolder(filePath, (file) =>
      writeWorkspaceFileAtomic(file, content, status, expected, assertReplaceable),
    );
  });
}

/**
 * What can only be read is never replaced, whoever asks. Text from another encoding, for one, holds replacement marks in
 * place of letters, and saving it would destroy them in the file too.
 */
function assertEditable(bytes: Uint8Array): void {
  if (bytes.length > MAX_EDITOR_BYTES)
    throw codedError('TOO_LARGE_TO_EDIT', 'File is too large to edit in MarroVek Desktop.');
  if (!isUtf8(bytes)) throw new Error('The file is not UTF-8 text. Saving text over it would damage it.');
}
