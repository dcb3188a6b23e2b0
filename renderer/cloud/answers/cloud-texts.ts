import { explainFailure } from '#localization/explain-failure.ts';
import type { LocaleFormatters } from '#localization/locale-formatters.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { RENDERER_ASSET_PATHS, resolveRendererPublicAssetUrl } from '#ui/core/renderer-assets.ts';
import type { CloudFailure } from './cloud-requests.ts';

const MINUTE_MS = 60_000;
/** Up to which age, in which unit. */
const UNITS = [
  [60 * MINUTE_MS, MINUTE_MS, 'minute'],
  [24 * 60 * MINUTE_MS, 60 * MINUTE_MS, 'hour'],
  [7 * 24 * 60 * MINUTE_MS, 24 * 60 * MINUTE_MS, 'day'],
] as const;

/** What went wrong with the cloud, for whoever has asked. */
export function explainCloudFailure(failure: CloudFailure, t: MessageFormatter): string {
  const { status, code } = failure;
  if (code === 'CLOUD_UNREACHABLE') return t('cloud.offline');
  if (code === 'CLOUD_ANSWER_UNREADABLE') return t('cloud.failure.unreadable');
  if (status === 401) return t('cloud.failure.signedOut');
  if (status === 403) return t('cloud.failure.forbidden');
  if (status === 404) return t('cloud.failure.gone');
  if (status !== undefined && status >= 500) return t('common.failure.serverBusy');
  return explainFailure(failure, t);
}

/** Such as "2 hours ago"; from one week on, the date. Empty for what is no time. */
export function formatCloudRelativeTime(
  time: string | number,
  { formatRelativeTime, formatDate }: Pick<LocaleFormatters, 'formatRelativeTime' | 'formatDate'>,
  now = Date.now(),
): string {
  const date = new Date(time);
  if (time === '' || Number.isNaN(date.getTime())) return '';
  const delta = date.getTime() - now;
  const age = Math.abs(delta);
  if (age < MINUTE_MS) return formatRelativeTime(0, 'second', { numeric: 'auto' });
  for (const [limit, length, unit] of UNITS) {
    if (age < limit) return formatRelativeTime(Math.round(delta / length), unit, { numeric: 'auto' });
  }
  const isThisYear = date.getFullYear() === new Date(now).getFullYear();
  return formatDate(date, { month: 'short', day: 'numeric', ...(!isThisYear && { year: 'numeric' }) });
}

const BYTE_UNITS = ['byte', 'kilobyte', 'megabyte', 'gigabyte', 'terabyte'] as const;

/** Such as "212 MB". */
export function formatCloudByteSize(bytes: number, formatNumber: LocaleFormatters['formatNumber']): string {
  const power = Math.min(BYTE_UNITS.length - 1, Math.floor(Math.log10(Math.max(bytes, 1)) / 3));
  const unit = BYTE_UNITS[power]!;
  return formatNumber(bytes / 1000 ** power, {
    style: 'unit',
    unit,
    unitDisplay: power === 0 ? 'long' : 'short',
    maximumFractionDigits: 1,
  });
}

const STATUSES = [
  'active',
  'added',
  'allowed',
  'blocked',
  'changed',
  'copied',
  'deleted',
  'diverged',
  'error',
  'incoming',
  'manual',
  'missing',
  'modified',
  'needs-key',
  'off',
  'outgoing',
  'paused',
  'ready',
  'renamed',
  'required',
  'revoked',
  'staged',
  'synced',
  'syncing',
  'unknown',
  'unstaged',
  'untracked',
] as const;

const { integrations } = RENDERER_ASSET_PATHS.icons;
const ICONS: Readonly<Record<string, string>> = {
  airtable: integrations.airtable,
  gmail: integrations.gmail,
  google_calendar: integrations.googleCalendar,
  google_docs: integrations.googleDocs,
  google_sheets: integrations.googleSheets,
  linear: integrations.linear,
  notion: integrations.notion,
  slack: integrations.slack,
  supabase: integrations.supabase,
};

/** A status that this version does not know is shown as it is. */
export function formatCloudStatusLabel(status: string, t: MessageFormatter): string {
  const word = normalizeCloudWord(status).replaceAll('_', '-');
  const known = STATUSES.find((each) => each === (word || 'unknown'));
  return known ? t(`cloud.status.${known}`) : word.replaceAll('-', ' ');
}

/** Empty for a service without a sign of its own. */
export function cloudIntegrationIconUrl(provider: string): string {
  const path = ICONS[normalizeCloudWord(provider)];
  return path === undefined ? '' : resolveRendererPublicAssetUrl(path);
}

/** Services write "Google-Docs" and "google_docs". */
function normalizeCloudWord(word: string): string {
  return word.trim().toLowerCase().replaceAll(/[-\s]/g, '_');
}
