/** One changed path. */
interface GitStatusEntry {
  readonly path: string;
  /** Where a renamed or copied file comes from. */
  readonly oldPath: string | null;
  readonly status: 'untracked' | 'added' | 'deleted' | 'renamed' | 'modified' | 'changed' | 'conflict';
}

/** The state of a project's repository, as far as the window's frame shows it. */
export interface WorkspaceGitStatus {
  readonly entries: readonly GitStatusEntry[];
  readonly stagedEntries: readonly GitStatusEntry[];
  readonly unstagedEntries: readonly GitStatusEntry[];
  readonly untrackedEntries: readonly GitStatusEntry[];
  readonly sourceControl: { readonly remote: { readonly ahead: number; readonly behind: number } };
}
