import { parseFields } from '#shared/fields.ts';
import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import { createPreference, usePreference } from '../preferences/preference.ts';

/** "simple" is one list and one way to commit it; nobody has to know of staging. */
export type GitDisplayMode = 'professional' | 'simple';

export const gitDisplayMode = createPreference<{ readonly mode: GitDisplayMode }>(
  'gitDisplayMode',
  (text) => ({
    mode: parseFields(text)?.['mode'] === 'simple' ? 'simple' : 'professional',
  }),
);

/** The sections of the list of changes that are not as they begin, open or closed. */
export const gitSidebarLayout = createPreference<{ readonly toggledSections: readonly string[] }>(
  'gitSidebarLayout',
  (text) => {
    const toggled = parseFields(text)?.['toggledSections'];
    const isList = Array.isArray(toggled) && toggled.every((id) => typeof id === 'string');
    return { toggledSections: isList ? toggled : [] };
  },
);

/** Who works with others on a server meets their ways of working. */
export function useGitDisplayMode(status: WorkspaceGitStatus | null): GitDisplayMode {
  const { mode } = usePreference(gitDisplayMode);
  const { kind } = status?.effectiveHosting ?? {};
  return kind === 'github' || kind === 'marrovek-cloud' ? 'professional' : mode;
}
