/*
 * Words the time since a project was last opened, in the largest unit that fits.
 */
import type { LocaleFormatters } from '#localization/locale-formatters.ts';

const HOUR = 3_600_000;
/**
 * Must stay in ascending order, since find takes the first match.
 */
const STEPS = [
  { until: HOUR, length: HOUR / 60, unit: 'minute' },
  { until: 24 * HOUR, length: HOUR, unit: 'hour' },
  { until: 7 * 24 * HOUR, length: 24 * HOUR, unit: 'day' },
] as const;

/** "3 hours ago"; after a week the date. */
export function formatProjectCardActivity(
  lastOpenedAt: string | null,
  fallback: string,
  { formatDate, formatRelativeTime }: Pick<LocaleFormatters, 'formatDate' | 'formatRelativeTime'>,
): string {
  // Null becomes an empty string, which parses to NaN and so gives the fallback.
  const time = Date.parse(lastOpenedAt ?? '');
  if (Number.isNaN(time)) return fallback;
  // A time in the future counts as now.
  const elapsed = Math.max(0, Date.now() - time);
  const step = STEPS.find(({ until }) => elapsed < until);
  if (!step) return formatDate(time, { month: 'short', day: 'numeric', year: 'numeric' });
  // 150 minutes give floor(2.5), so -2 hours; 20 seconds are raised to -1 minute.
  return formatRelativeTime(-Math.max(1, Math.floor(elapsed / step.length)), step.unit, { numeric: 'auto' });
}
