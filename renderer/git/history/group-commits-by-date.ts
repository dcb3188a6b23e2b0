/*
 * Turns a flat list of commits into the rows of a list with day headings. Commits are first
 * gathered by their local calendar day, then the days are sorted from new to old, and last each
 * day is spread into a heading and its commits. Nothing is kept between calls: today, the names
 * and the collapsed days all come from the caller.
 */
import type { GitHistoryCommit } from '#shared/git/workspace-git-history.ts';

export type HistoryRow =
  | {
      readonly kind: 'date';
      readonly key: string;
      readonly dateKey: string;
      readonly label: string;
      /** For machines; null for commits without a date. */
      readonly dateTime: string | null;
      readonly collapsed: boolean;
    }
  | { readonly kind: 'commit'; readonly key: string; readonly commit: GitHistoryCommit };

interface DayNames {
  /** Of commits without a date. */
  readonly unavailable: string;
  readonly formatDate: (date: Date) => string;
  /** Of a number of days from today. */
  readonly formatRelativeDay: (days: number) => string;
}

const UNAVAILABLE = 'unavailable';

/** The rows of the history: each day, and below it its commits unless the day is collapsed. */
export function groupCommitsByDate(
  commits: readonly GitHistoryCommit[],
  today: Date,
  { unavailable, formatDate, formatRelativeDay }: DayNames,
  collapsedDays: ReadonlySet<string>,
): readonly HistoryRow[] {
  // The date of a day is that of its first commit. Any time within the day would sort it the same
  // way.
  const days = new Map<string, { readonly date: Date | null; readonly commits: GitHistoryCommit[] }>();
  for (const commit of commits) {
    const date = readDate(commit.created_at);
    const key = date ? describeDay(date) : UNAVAILABLE;
    const day = days.get(key);
    if (day) day.commits.push(commit);
    else days.set(key, { date, commits: [commit] });
  }
  // The constructor carries days across months: for 1 March 2026, day 1 - 1 = 0 becomes 28
  // February. Subtracting 24 hours instead could miss the day when the clocks change.
  const names = new Map(
    [0, -1].map((offset) => [
      describeDay(new Date(today.getFullYear(), today.getMonth(), today.getDate() + offset)),
      formatRelativeDay(offset),
    ]),
  );
  // Commits without a date sort below every real day.
  const timeOf = (date: Date | null): number => date?.getTime() ?? -Infinity;
  return [...days]
    .toSorted(([, one], [, other]) => {
      const [first, second] = [timeOf(one.date), timeOf(other.date)];
      // -Infinity minus itself is NaN, which is no valid order, so equal times are answered first.
      return first === second ? 0 : second - first;
    })
    .flatMap(([dateKey, { date, commits: ofDay }], position): readonly HistoryRow[] => {
      const collapsed = collapsedDays.has(dateKey);
      const heading: HistoryRow = {
        kind: 'date',
        key: `date:${dateKey}:${position}`,
        dateKey,
        label: date ? (names.get(dateKey) ?? formatDate(date)) : unavailable,
        dateTime: date && dateKey,
        collapsed,
      };
      const rows = ofDay.map((commit) => ({ kind: 'commit', key: commit.commit_id, commit }) as const);
      return collapsed ? [heading] : [heading, ...rows];
    });
}

function readDate(text: string | null): Date | null {
  // A missing text becomes the empty string, which gives an invalid date just as an unreadable
  // text does. Both end as null.
  const date = new Date(text ?? '');
  return Number.isNaN(date.getTime()) ? null : date;
}

/** "2026-03-09" where the user is. */
function describeDay(date: Date): string {
  const [month, day] = [date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, '0'));
  return `${date.getFullYear()}-${month}-${day}`;
}
