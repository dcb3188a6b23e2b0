/** An id as git prints it in full; empty for anything else, such as the mark of a branch without commits. */
export function normalizeGitHeadCommitId(value: unknown): string {
  const text = typeof value === 'string' ? value.trim() : '';
  return /^(?:[\da-f]{40}|[\da-f]{64})$/i.test(text) ? text : '';
}

/** Lets nothing through that git could take for an option or a longer expression. */
export function assertSafeCommitId(value: unknown): asserts value is string {
  if (typeof value !== 'string' || !/^[\da-f]{4,64}$/i.test(value)) {
    throw new Error('Commit id must be a Git object id.');
  }
}

/** The name or address of an author for one commit; null when git could not write it on one line. */
export function normalizeOneShotGitIdentity(value: unknown): string | null {
  const text = typeof value === 'string' ? value.trim() : '';
  return text && text.length <= 254 && !/[\0\r\n]/.test(text) ? text : null;
}

/** "3\t5": commits that only we have, then those that only they have. */
export function parseGitAheadBehindCounts(output: string): { ahead: number; behind: number } {
  const [ahead = '', behind = ''] = output.trim().split(/\s+/);
  return { ahead: Number.parseInt(ahead, 10) || 0, behind: Number.parseInt(behind, 10) || 0 };
}

/** Lines added or removed; null for a binary file, which has "-". */
export function parseNumstatCount(value: string): number | null {
  const count = Number.parseInt(value, 10);
  return Number.isNaN(count) ? null : count;
}

/** "a/src/x" and "b/src/x" are the two sides of src/x in a diff. */
export function stripGitPrefix(value: string): string {
  return value.replace(/^[ab]\//, '');
}

/** What people write about a commit has any length. A window that draws millions of letters stands still, or crashes. */
export function shortenText(text: string, maxLength = 1_000): string {
  return text.length > maxLength ? `${text.slice(0, maxLength)}…` : text;
}
