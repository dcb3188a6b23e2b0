/** What was changed in the files of a folder by somebody other than the user, for the user to look through. */
export interface AiEditRequest {
  readonly id: string;
  readonly sessionId: string;
  readonly agentName?: string;
  readonly title?: string;
  /** In ISO 8601 form. */
  readonly createdAt?: string;
  readonly files: readonly AiEditFile[];
}

export type AiEditFileStatus = 'modified' | 'created' | 'deleted' | 'renamed';

export interface AiEditFile {
  readonly id: string;
  readonly requestId: string;
  readonly path: string;
  /** Of a renamed file. */
  readonly oldPath?: string | null;
  readonly status: AiEditFileStatus;
  readonly beforeHash: string;
  readonly afterHash: string;
  /** In lines. */
  readonly additions: number;
  readonly deletions: number;
  /** In the order of the text. None for a file whose texts would have made the request too large. */
  readonly hunks: readonly AiEditHunk[];
}

export type AiEditHunkKind = 'added' | 'removed' | 'modified';
export type AiEditHunkState = 'pending' | 'accepted' | 'rejected' | 'stale' | 'conflicted';

export interface AiEditHunk {
  readonly id: string;
  readonly kind: AiEditHunkKind;
  readonly state: AiEditHunkState;
  readonly oldRange: AiEditLineRange;
  readonly newRange: AiEditLineRange;
  /** Without a final line feed. */
  readonly oldText: string;
  readonly newText: string;
}

/** Lines count from 1. A range without lines stands before its first line. */
export interface AiEditLineRange {
  readonly startLine: number;
  readonly lineCount: number;
}

export function getAiEditTotals(request: AiEditRequest | null | undefined) {
  const files = request?.files ?? [];
  const sum = (field: 'additions' | 'deletions') => files.reduce((total, file) => total + file[field], 0);
  return { files: files.length, additions: sum('additions'), deletions: sum('deletions') };
}

/** The file that is now, or was before, at the path. */
export function getAiEditFileForPath(
  request: AiEditRequest | null | undefined,
  path: string | null | undefined,
): AiEditFile | null {
  if (!request || !path) return null;
  return request.files.find((file) => file.path === path || file.oldPath === path) ?? null;
}
