/*
 * Turns pairs of texts into the records of an edit request. Each pair is compared by buildHunks,
 * and line totals, status and hashes are added; a request then keeps only the files that isEdited
 * accepts.
 */
import type { AiEditFile, AiEditFileStatus, AiEditRequest } from './ai-edit-records.ts';
import { buildHunks } from './line-hunks.ts';

export interface AiEditFileInput {
  readonly requestId: string;
  readonly path: string;
  readonly oldPath?: string | null;
  readonly before: string;
  readonly after: string;
  /** Without it, an empty text stands for no file. */
  readonly status?: AiEditFileStatus;
}

export function createAiEditFile(input: AiEditFileInput): AiEditFile {
  const { requestId, path, oldPath = null, before, after } = input;
  // Hunks are numbered from 1 within their file: the first of a.md in request r is r:a.md:h1.
  const id = `${requestId}:${path}`;
  const hunks = buildHunks(before, after).map((hunk, index) => ({
    ...hunk,
    id: `${id}:h${index + 1}`,
  }));
  // The hashes cover the texts as given, so they differ for other line breaks even where there are
  // no hunks. A hunk that turns one line into two counts as two additions and one deletion.
  return {
    id,
    requestId,
    path,
    oldPath,
    status: input.status ?? inferStatus(before, after),
    beforeHash: stableContentHash(before),
    afterHash: stableContentHash(after),
    additions: hunks.reduce((sum, { newRange }) => sum + newRange.lineCount, 0),
    deletions: hunks.reduce((sum, { oldRange }) => sum + oldRange.lineCount, 0),
    hunks,
  };
}

type AiEditRequestInput = Omit<AiEditRequest, 'files'> & {
  readonly files: readonly Omit<AiEditFileInput, 'requestId'>[];
};

export function createAiEditRequest({ files, ...request }: AiEditRequestInput): AiEditRequest {
  const edited = files.map((file) => createAiEditFile({ ...file, requestId: request.id })).filter(isEdited);
  return { ...request, files: edited };
}

/** Whether the user has anything to look at: line breaks of another kind are none. */
export function isEdited({ hunks, status }: AiEditFile): boolean {
  return hunks.length > 0 || status !== 'modified';
}

/** Tells texts apart and protects nothing: 32 bits of FNV-1a over the UTF-16 units. */
export function stableContentHash(text: string): string {
  let hash = 2_166_136_261;
  for (let index = 0; index < text.length; index += 1) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 16_777_619);
  }
  // Math.imul answers a signed number; the shift makes it unsigned, and the padding keeps eight
  // digits.
  return (hash >>> 0).toString(16).padStart(8, '0');
}

function inferStatus(before: string, after: string): AiEditFileStatus {
  if (before === '' && after !== '') return 'created';
  // Two empty texts also end as 'modified'. A rename is never inferred, even with an oldPath.
  return before !== '' && after === '' ? 'deleted' : 'modified';
}
