/*
 * Checks how stored triggers become drafts and back, when the next run falls, and which times and
 * cron fields are accepted. The moments are passed in as fixed UTC instants, so the results depend
 * neither on the day nor on the zone of the computer that runs the tests.
 */
import { expect, test } from 'vitest';
import {
  buildAutomationTrigger,
  computeAutomationNextRun,
  findAutomationTriggerFault,
  listAutomationTimeZones,
  matchCronField,
  parseAutomationTriggerPreset,
  parseTimeOfDay,
  type AutomationTriggerDraft,
} from './automation-trigger.ts';

/**
 * Fills in whatever a stored trigger leaves out, which is why a custom or manual draft below still
 * has 09:00 as its time.
 */
const defaults: AutomationTriggerDraft = {
  preset: 'daily',
  time: '09:00',
  weekday: '1',
  customCron: '0 9 * * 1-5',
  timezone: 'Europe/Stockholm',
};

test.each([
  [{ type: 'Scheduled', schedule: '5 9 * * *', timezone: 'Europe/Berlin' }, 'daily 09:05 Europe/Berlin'],
  [{ type: 'schedule', schedule: '30 18 * * 7', timezone: 'Asia/Kolkata' }, 'weekly 18:30 Asia/Kolkata'],
  [{ type: 'schedule', schedule: '0 * * * *', timezone: '' }, 'hourly 09:00 UTC'],
  [{ type: 'schedule', schedule: '0 */2 * * *', timezone: 'UTC' }, 'custom 09:00 UTC'],
  [{ type: 'Realtime' }, 'realtime 09:00 Europe/Stockholm'],
  [{ type: 'webhook', timezone: 'Asia/Tokyo' }, 'manual 09:00 Asia/Tokyo'],
  [null, 'manual 09:00 Europe/Stockholm'],
])('%j is %s, and is stored so that it opens as the same', (stored, expected) => {
  const draft = parseAutomationTriggerPreset(defaults, stored);
  expect(`${draft.preset} ${draft.time} ${draft.timezone}`).toBe(expected);
  // Compares whole drafts, including the fields that aren't stored, so both readings need the same
  // defaults. A stored weekday 7 is already "0" in the first draft and stays so.
  expect(parseAutomationTriggerPreset(defaults, buildAutomationTrigger(draft))).toEqual(draft);
  expect(findAutomationTriggerFault(draft)).toBe(null);
  expect(listAutomationTimeZones(draft.timezone)).toContain(draft.timezone);
});

// The first row asks at exactly 09:00 in summer time: that minute no longer counts, and the next
// 09:00 is 25 hours later. In spring the gap is 23 hours.
test.each([
  // Clocks go back on 25 October 2026 in Stockholm, and forward on 28 March 2027.
  ['daily', '2026-10-24T07:00:00Z', '2026-10-25T08:00:00.000Z'],
  ['weekly', '2026-10-19T07:00:30Z', '2026-10-26T08:00:00.000Z'],
  ['daily', '2027-03-27T08:00:00Z', '2027-03-28T07:00:00.000Z'],
  ['hourly', '2026-10-25T00:59:59Z', '2026-10-25T01:00:00.000Z'],
] as const)('%s at 09:00, asked at %s: %s', (preset, now, next) => {
  expect(computeAutomationNextRun({ ...defaults, preset }, Date.parse(now))?.toISOString()).toBe(next);
});

test('clocks may differ by half an hour, and leave out a time', () => {
  const now = Date.parse('2026-12-24T10:10:00Z');
  const hourly = { ...defaults, preset: 'hourly', timezone: 'Asia/Kolkata' } as const;
  // 10:10 UTC is 15:40 in India, so the next full hour there, 16:00, is 10:30 UTC.
  expect(computeAutomationNextRun(hourly, now)?.toISOString()).toBe('2026-12-24T10:30:00.000Z');
  // Asked at 03:00 in Stockholm, after that day's 02:30. On 28 March the clock jumps from 02:00 to
  // 03:00, so the search ends without a match.
  expect(computeAutomationNextRun({ ...defaults, time: '02:30' }, Date.parse('2027-03-27T02:00:00Z'))).toBe(
    null,
  );
});

test('a time may be typed as one writes it', () => {
  // Minutes need two digits and a separator before them, and the hour ends at 23.
  const typed = ['7:05', ' 07.05', '7h05', '24:00', '7:5', '7', ''];
  expect(typed.map(parseTimeOfDay)).toEqual(['07:05', '07:05', '07:05', null, null, null, null]);
});

test('a field of a schedule is a list of numbers, ranges and steps within its bounds', () => {
  const good = ['*', '*/15', '1-5', '1-5/2', '0,30', '05'];
  const bad = ['60', '5-1', '*/0', '1/2/3', '', '1,,2', 'MON', '**', '*-5', '?'];
  // Filtering for the wrong verdicts makes a failed test name the very texts that were misjudged.
  expect(good.filter((text) => !matchCronField(text, 0, 59))).toEqual([]);
  expect(bad.filter((text) => matchCronField(text, 0, 59))).toEqual([]);
});
