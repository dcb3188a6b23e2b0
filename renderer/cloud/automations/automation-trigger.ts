import { fieldsOf, usableText } from '#shared/fields.ts';

export const AUTOMATION_TRIGGER_PRESETS = [
  'manual',
  'realtime',
  'hourly',
  'daily',
  'weekly',
  'custom',
] as const;
export type AutomationTriggerPreset = (typeof AUTOMATION_TRIGGER_PRESETS)[number];

/** When an automation runs, as a form shows it. */
export interface AutomationTriggerDraft {
  readonly preset: AutomationTriggerPreset;
  /** Such as "07:30", or as it is typed. */
  readonly time: string;
  /** From "0" for Sunday to "6". */
  readonly weekday: string;
  /** Five fields, as in cron. */
  readonly customCron: string;
  /** In which the schedule is read, such as "Asia/Kolkata". */
  readonly timezone: string;
}

/** What the service keeps. */
interface StoredTrigger {
  readonly type: string;
  readonly schedule: string;
  readonly timezone: string;
}

const HOURLY = '0 * * * *';
const DAILY = /^(\d{1,2}) (\d{1,2}) \* \* \*$/;
const WEEKLY = /^(\d{1,2}) (\d{1,2}) \* \* ([0-7])$/;
const TIME = /^([01]?\d|2[0-3])[:.h]([0-5]\d)$/;
/** Minute, hour, day of the month, month and day of the week, where both 0 and 7 are Sunday. */
const CRON_BOUNDS = [
  [0, 59],
  [0, 23],
  [1, 31],
  [1, 12],
  [0, 7],
] as const;

const MINUTE_MS = 60_000;
/** All clocks of today differ from UTC by a multiple of it. */
const STEP_MINUTES = 15;
/** So many minutes may pass until the next run. The additional hour is that of the change to winter time. */
const LONGEST_WAIT = { hourly: 60 + 60, daily: 24 * 60 + 60, weekly: 7 * 24 * 60 + 60 };

export function createDefaultAutomationTrigger(): AutomationTriggerDraft {
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
  return {
    preset: 'daily',
    time: '09:00',
    weekday: '1',
    customCron: '0 9 * * 1-5',
    timezone: toCurrentZoneName(timeZone),
  };
}

/** What is not stored comes from `defaults`. A schedule without a time zone is one in UTC. */
export function parseAutomationTriggerPreset(
  defaults: AutomationTriggerDraft,
  storedTrigger: unknown,
): AutomationTriggerDraft {
  const stored = fieldsOf(storedTrigger);
  const [type, schedule, zone] = ['type', 'schedule', 'timezone'].map(
    (name) => usableText(stored[name]) ?? '',
  );
  const isScheduled = /^scheduled?$/i.test(type!);
  const draft = { ...defaults, timezone: zone || (isScheduled ? 'UTC' : defaults.timezone) };
  if (!isScheduled) return { ...draft, preset: /^realtime$/i.test(type!) ? 'realtime' : 'manual' };
  if (schedule === HOURLY) return { ...draft, preset: 'hourly' };
  const [, minute, hour, weekday] = DAILY.exec(schedule!) ?? WEEKLY.exec(schedule!) ?? [];
  if (minute === undefined || hour === undefined) {
    return { ...draft, preset: 'custom', customCron: schedule || defaults.customCron };
  }
  const time = `${hour.padStart(2, '0')}:${minute.padStart(2, '0')}`;
  if (weekday === undefined) return { ...draft, preset: 'daily', time };
  return { ...draft, preset: 'weekly', time, weekday: String(Number(weekday) % 7) };
}

/** Reads back as the same draft. */
export function buildAutomationTrigger(draft: AutomationTriggerDraft): StoredTrigger {
  const { preset, timezone } = draft;
  if (preset === 'manual' || preset === 'realtime') return { type: preset, schedule: '', timezone };
  const [hour, minute] = (parseTimeOfDay(draft.time) ?? '').split(':').map(Number);
  const schedule = {
    hourly: HOURLY,
    daily: `${minute} ${hour} * * *`,
    weekly: `${minute} ${hour} * * ${draft.weekday}`,
    custom: draft.customCron.trim().split(/\s+/).join(' '),
  }[preset];
  return { type: 'schedule', schedule, timezone };
}

/** The field that must be corrected first; null when all is well. */
export function findAutomationTriggerFault(
  draft: AutomationTriggerDraft,
): 'time' | 'customCron' | 'timezone' | null {
  const { preset, time, customCron, timezone } = draft;
  if (preset === 'manual' || preset === 'realtime') return null;
  if ((preset === 'daily' || preset === 'weekly') && parseTimeOfDay(time) === null) return 'time';
  if (preset === 'custom' && !isCronExpression(customCron)) return 'customCron';
  return isTimeZone(timezone) ? null : 'timezone';
}

/** From "7:30", "7.30" or "7h30" to "07:30"; null for what is no time. */
export function parseTimeOfDay(text: string): string | null {
  const [, hour, minute] = TIME.exec(text.trim()) ?? [];
  return hour === undefined ? null : `${hour.padStart(2, '0')}:${minute}`;
}

function isCronExpression(text: string): boolean {
  const fields = text.trim().split(/\s+/);
  return (
    fields.length === CRON_BOUNDS.length &&
    CRON_BOUNDS.every(([minimum, maximum], index) => matchCronField(fields[index]!, minimum, maximum))
  );
}

/** Whether one field of a schedule is well formed: a list of `*`, numbers and ranges, each with a step if need be. */
export function matchCronField(text: string, minimum: number, maximum: number): boolean {
  return text.split(',').every((item) => {
    const match = /^(?:\*|(\d+)(?:-(\d+))?)(?:\/(\d+))?$/.exec(item);
    if (!match) return false;
    const [, first, last, step] = match;
    const [from, to] = [Number(first ?? minimum), Number(last ?? first ?? maximum)];
    return minimum <= from && from <= to && to <= maximum && (step === undefined || Number(step) >= 1);
  });
}

function isTimeZone(name: string): boolean {
  try {
    return name !== '' && Boolean(new Intl.DateTimeFormat('en', { timeZone: name }));
  } catch {
    return false;
  }
}

/**
 * When an hourly, daily or weekly automation runs next. Null for all others, and where the clock leaves that time out
 * because summer time begins.
 */
export function computeAutomationNextRun(draft: AutomationTriggerDraft, now = Date.now()): Date | null {
  const { preset, weekday, timezone } = draft;
  const time = parseTimeOfDay(draft.time) ?? '';
  if (preset !== 'hourly' && preset !== 'daily' && preset !== 'weekly') return null;
  if (findAutomationTriggerFault(draft) !== null) return null;
  const clock = new Intl.DateTimeFormat('en', {
    timeZone: timezone,
    hourCycle: 'h23',
    weekday: 'short',
    hour: '2-digit',
    minute: '2-digit',
  });
  const day = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'][Number(weekday)]!;
  const wanted = { hourly: ':00', daily: ` ${time}`, weekly: `${day} ${time}` }[preset];
  const minute = preset === 'hourly' ? 0 : Number(time.slice(-2));
  const first = Math.floor(now / MINUTE_MS) + 1;
  const ahead = (((minute - first) % STEP_MINUTES) + STEP_MINUTES) % STEP_MINUTES;
  for (let wait = ahead; wait <= LONGEST_WAIT[preset]; wait += STEP_MINUTES) {
    const candidate = (first + wait) * MINUTE_MS;
    if (clock.format(candidate).endsWith(wanted)) return new Date(candidate);
  }
  return null;
}

/** Browsers still list these under names that nobody looks for. */
const RENAMED_ZONES: Readonly<Record<string, string>> = {
  'America/Buenos_Aires': 'America/Argentina/Buenos_Aires',
  'America/Godthab': 'America/Nuuk',
  'Asia/Calcutta': 'Asia/Kolkata',
  'Asia/Katmandu': 'Asia/Kathmandu',
  'Asia/Rangoon': 'Asia/Yangon',
  'Asia/Saigon': 'Asia/Ho_Chi_Minh',
  'Atlantic/Faeroe': 'Atlantic/Faroe',
  'Europe/Kiev': 'Europe/Kyiv',
};
const toCurrentZoneName = (name: string): string => RENAMED_ZONES[name] ?? name;

/** Those to choose from; `chosen` is always one of them, also under an old name. */
export function listAutomationTimeZones(chosen: string): readonly string[] {
  const names = new Set(['UTC', ...Intl.supportedValuesOf('timeZone').map(toCurrentZoneName)]);
  if (chosen !== '') names.add(chosen);
  return [...names].toSorted();
}
