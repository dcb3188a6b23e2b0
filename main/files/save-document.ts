import { readWorkspaceTextFile } from '#local-api/workspace/workspace-reads.ts';
import type { SavedFile } from '#local-api/files/versioned-write.ts';
import { editWorkspaceText, writeWorkspaceTextFile } from '#local-api/workspace/workspace-saves.ts';
import { codedError, codeOf, failureOf } from '#shared/coded-error.ts';
import type { WriteFileFailure, WriteFileResult } from '#shared/files/workspace-file-bridge.ts';

type SavedDocument =
  | (SavedFile & { readonly ok: true; readonly text: string; readonly replaced: Uint8Array })
  | Exclude<WriteFileResult, { readonly ok: true }>;

/** Saves a document's text. What can become of it is an answer: the page holds the only copy until it has one. */
export async function saveDocument(
  rootPath: string,
  relativePath: string,
  edited: { readonly content?: unknown; readonly expectedVersion?: unknown },
): Promise<SavedDocument> {
  try {
    const text =
      typeof edited.content === 'string'
        ? edited.content
        : await editWorkspaceText(rootPath, relativePath, edited.content, edited.expectedVersion);
    return { ok: true, text, ...(await writeWorkspaceTextFile(rootPath, relativePath, text, edited)) };
  } catch (error) {
    if (codeOf(error) !== 'WORKSPACE_VERSION_CONFLICT') return classifyWorkspaceWriteFailure(error);
  }
  const { content, version, readOnly } = await readWorkspaceTextFile(rootPath, relativePath);
  // Another program has written the same text once more, or has taken its own back: nothing is in the way.
  if (version === edited.expectedVersion) return saveDocument(rootPath, relativePath, edited);
  if (content !== null) return { ok: false, kind: 'conflict', content, version };
  // The page takes over what a conflict holds, and would lose the user's text to something that is none.
  return classifyWorkspaceWriteFailure(
    readOnly?.reason === 'size'
      ? codedError('TOO_LARGE_TO_EDIT', 'Another program has made this file too large to edit.')
      : codedError('NO_LONGER_TEXT', 'Another program has changed this file, and it no longer holds text.'),
  );
}

const KIND_BY_CODE: Readonly<Record<string, WriteFileFailure['kind']>> = {
  ENOENT: 'not-found',
  EACCES: 'permission-denied',
  EPERM: 'permission-denied',
  WRITE_PROTECTED: 'permission-denied',
};

function classifyWorkspaceWriteFailure(error: unknown): WriteFileFailure {
  return { ok: false, kind: KIND_BY_CODE[codeOf(error) ?? ''] ?? 'io', ...failureOf(error) };
}
