/*
 * Turns trigger drafts and failures of automations into text for the user. Weekdays and times are
 * formatted through fixed UTC dates, so the time zone of the computer can't shift them. A failure
 * is first sorted into a kind; a generic one is explained as any other cloud failure, the rest by
 * a sentence that names the provider. Inserted values are isolated for mixed writing directions.
 */
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import type { LocaleFormatters } from '#localization/locale-formatters.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { CloudFailure } from '../answers/cloud-requests.ts';
import { explainCloudFailure } from '../answers/cloud-texts.ts';
import { parseTimeOfDay, type AutomationTriggerDraft } from './automation-trigger.ts';

interface Localization extends Pick<LocaleFormatters, 'formatDate'> {
  readonly t: MessageFormatter;
}

/** 1 January 2023 was a Sunday. */
const SUNDAY = Date.UTC(2023, 0, 1);
const DAY_MS = 24 * 3_600_000;

/** From "0" for Sunday to "6". */
export function formatWeekday(weekday: string, formatDate: LocaleFormatters['formatDate']): string {
  // "5" gives 6 January 2023, a Friday. Without UTC on both sides, a zone west of it would show
  // the day before.
  return formatDate(SUNDAY + Number(weekday) * DAY_MS, { weekday: 'long', timeZone: 'UTC' });
}

function formatTimeOfDay(time: string, formatDate: LocaleFormatters['formatDate']): string {
  const known = parseTimeOfDay(time);
  // A time that is still being typed is shown as it stands, since it would make no valid date
  // below.
  if (known === null) return time;
  // The Z and the UTC zone cancel out, so "07:30" stays half past seven and only its notation
  // follows the language.
  return formatDate(`2023-01-01T${known}Z`, { hour: '2-digit', minute: '2-digit', timeZone: 'UTC' });
}

/** One sentence that says when it runs. */
export function summarizeAutomationTrigger(
  draft: AutomationTriggerDraft,
  localization: Localization,
): string {
  const { t, formatDate } = localization;
  const timezone = bidiIsolate(draft.timezone || 'UTC');
  const time = bidiIsolate(formatTimeOfDay(draft.time, formatDate));
  switch (draft.preset) {
    // These two have no schedule, so their sentences take neither a time nor a zone.
    case 'manual':
    case 'realtime':
      return t(`automation.trigger.summary.${draft.preset}`);
    case 'hourly':
      return t('automation.trigger.summary.hourly', { timezone });
    case 'daily':
      return t('automation.trigger.summary.daily', { time, timezone });
    case 'weekly': {
      const weekday = bidiIsolate(formatWeekday(draft.weekday, formatDate));
      return t('automation.trigger.summary.weekly', { weekday, time, timezone });
    }
    case 'custom': {
      const schedule = bidiIsolate(draft.customCron.trim());
      return t('automation.trigger.summary.custom', { schedule, timezone });
    }
  }
}

const NOT_CONFIGURED = /^(?:oauth|provider|integration)_not_configured$/i;
const SAYS_NOT_CONFIGURED =
  /oauth.{0,80}not (?:configured|available)|not (?:configured|available).{0,80}oauth|required environment variables|missing.{0,60}(?:oauth|client id|client secret|credential)/i;
const SAYS_BUSY = /503|worker.*unavailable|queue/i;
const SAYS_UNCONNECTED = /oauth|authoriz|credential|token|connect.*account/i;
/** What these mean is clear without the message: they are about the cloud itself. */
const OF_THE_CLOUD = [401, 403, 404];

/** Services tell by their messages whose fault it is. */
export function classifyAutomationFailure({ status = 0, code = '', message }: CloudFailure) {
  // Comes before the status, so a 403 with the code OAUTH_NOT_CONFIGURED is still blamed on the
  // provider's setup.
  if (NOT_CONFIGURED.test(code.trim()) || SAYS_NOT_CONFIGURED.test(message)) return 'provider-unavailable';
  // Must precede the message tests: "Not authorized." with a 403 would otherwise count as a
  // missing connection, and an address with port 5030 as a 503.
  if (OF_THE_CLOUD.includes(status) || code === 'CLOUD_UNREACHABLE') return 'generic';
  // Must precede the last test, or a 503 that mentions a token would ask for a new authorization.
  if (status === 503 || SAYS_BUSY.test(message)) return 'queue-unavailable';
  return SAYS_UNCONNECTED.test(message) ? 'authorization' : 'generic';
}

/** What went wrong with an automation or the account that it reads with, and what helps. */
export function explainAutomationFailure(
  failure: CloudFailure,
  providerName: string,
  t: MessageFormatter,
): string {
  const kind = classifyAutomationFailure(failure);
  if (kind === 'generic') return explainCloudFailure(failure, t);
  return t(`automation.failure.${kind}`, { provider: bidiIsolate(providerName) });
}
