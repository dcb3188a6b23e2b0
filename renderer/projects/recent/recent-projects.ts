/*
 * Turns recent workspaces into list items and into the words shown for them: a name, the folder
 * around the project and the time since it was opened. The functions keep no state; only the time
 * also depends on the clock. Name and parent folder both strip trailing slashes first, so "/a/b/"
 * and "/a/b" read alike.
 */
import type { LocaleFormatters } from '#localization/locale-formatters.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { RecentWorkspacesResult } from '#shared/projects/workspace-navigation-results.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';

export interface RecentProjectItem {
  readonly id: string;
  readonly label: string;
  readonly localPath: string;
  readonly lastOpenedAt: string | null;
}

const MAX_SHOWN_PROJECTS = 40;

export function toRecentProjectItems({
  items,
}: Pick<RecentWorkspacesResult, 'items'>): readonly RecentProjectItem[] {
  return items.slice(0, MAX_SHOWN_PROJECTS).map(({ workspace, lastOpenedAt }) => ({
    id: workspace.id,
    label: workspace.name,
    localPath: workspace.path,
    lastOpenedAt,
  }));
}

/** Each folder once, where it comes first and as it comes last. */
export function mergeRecentWorkspaces(
  first: readonly Workspace[],
  second: readonly Workspace[],
): readonly Workspace[] {
  // A Map keeps a key where it was first put but takes the value put last: A1, B followed by A2
  // gives A2, B.
  return [...new Map([...first, ...second].map((workspace) => [workspace.path, workspace])).values()];
}

/** The project's own name, else that of its folder. */
export function getProjectDisplayLabel(
  { label, localPath }: Pick<RecentProjectItem, 'label' | 'localPath'>,
  fallback: string,
): string {
  const name = label.trim();
  // A label that merely repeats the path counts as no name.
  if (name !== '' && name !== localPath) return name;
  // For "/" the last segment is empty, so the label is used even if it equals the path, and the
  // fallback only when the label is blank.
  return withoutTrailingSlashes(localPath).split('/').at(-1) || name || fallback;
}

/** The folder around the project, with a user's home as "~"; empty when the path tells nothing. */
export function formatProjectParentPath(path: string): string {
  const place = withoutTrailingSlashes(path.trim());
  const end = place.lastIndexOf('/');
  if (end < 0) return '';
  // "/Users/ann/work/site" gives "~/work" and "/home/ann/site" gives "~", but "/Users/site" stays
  // "/Users" because no user's folder follows.
  return end === 0 ? '/' : place.slice(0, end).replace(/^\/(?:Users|home)\/[^/]+(?=\/|$)/, '~');
}

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

export function formatRecentProjectTime(
  lastOpenedAt: string | null,
  t: MessageFormatter,
  formatRelativeTime: LocaleFormatters['formatRelativeTime'],
): string {
  // An empty string parses to NaN, so null and unreadable dates take the same way out.
  const time = Date.parse(lastOpenedAt ?? '');
  if (Number.isNaN(time)) return t('onboarding.time.previouslyOpened');
  // A time ahead of this clock counts as zero and reads as just now.
  const elapsed = Math.max(0, Date.now() - time);
  if (elapsed < MINUTE) return t('onboarding.time.justNow');
  const [length, unit] =
    elapsed < HOUR
      ? ([MINUTE, 'minute'] as const)
      : elapsed < DAY
        ? ([HOUR, 'hour'] as const)
        : ([DAY, 'day'] as const);
  // 150 minutes are 2.5 hours, rounded down to 2 and passed as -2, since negative numbers lie in
  // the past.
  return formatRelativeTime(-Math.floor(elapsed / length), unit, { numeric: 'always' });
}

function withoutTrailingSlashes(path: string): string {
  // The lookbehind demands a character before the slashes, so the root "/" survives.
  return path.replace(/(?<=.)\/+$/, '');
}
