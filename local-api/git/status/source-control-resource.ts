/*
 * Describes one changed path as a row of the source control view, with the label for git's status
 * letter, the badge to show and an id made of list, paths and status.
 */
import type {
  GitComparisonFileSummary,
  GitResourceGroupId,
  GitResourceStatus,
  GitSourceControlResource,
} from '#shared/git/workspace-git-status.ts';

const STATUS_BY_LETTER: Readonly<Record<string, GitResourceStatus>> = {
  M: 'modified',
  A: 'added',
  D: 'deleted',
  R: 'renamed',
  C: 'copied',
  U: 'conflict',
};

/**
 * "U" stands for untracked here, while git uses it for unmerged; conflicts therefore get "!".
 */
const BADGES: Readonly<Record<GitResourceStatus, string>> = {
  untracked: 'U',
  added: 'A',
  deleted: 'D',
  renamed: 'R',
  copied: 'C',
  conflict: '!',
  modified: 'M',
  changed: 'M',
};

export const NO_FILES: GitComparisonFileSummary = {
  total: 0,
  added: 0,
  modified: 0,
  deleted: 0,
  renamed: 0,
  copied: 0,
  changed: 0,
};

export function gitStatusCodeToLabel(letter: string): GitResourceStatus {
  // Letters outside the table, such as "T" for a changed type, count as plain changes.
  return STATUS_BY_LETTER[letter] ?? 'changed';
}

interface ChangedPath {
  readonly path: string;
  readonly oldPath: string | null;
  readonly submodule?: true;
}

/** `list` tells two lists apart that have the same group, and is the group's name otherwise. */
export function buildGitSourceControlResource(
  group: GitResourceGroupId,
  { path, oldPath, submodule }: ChangedPath,
  status: GitResourceStatus,
  list: string = group,
): GitSourceControlResource {
  // A rename gives "remote:a:b:renamed"; without an old path its place stays empty, as in
  // "committed::out:added".
  return {
    id: `${list}:${oldPath ?? ''}:${path}:${status}`,
    group,
    path,
    oldPath,
    status,
    staged: group === 'index',
    conflict: group === 'merge',
    ...(submodule && { submodule }),
    letter: BADGES[status],
  };
}
