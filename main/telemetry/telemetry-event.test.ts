/*
 * Checks which stored events may leave, starting from one valid event of each kind and changing
 * one thing at a time, and how a system version is shortened.
 */
import { expect, test } from 'vitest';
import {
  createDesktopDailyActiveEvent,
  createDesktopFirstRunEvent,
  isDesktopTelemetryEvent,
  normalizeDesktopOsMajor,
} from './telemetry-event.ts';

/**
 * Values near the edges of the rules: a leap day, an event ID in capitals, and a system version
 * with a leading zero that becomes 10.
 */
const VALUES = {
  activityDay: '2024-02-29',
  anonymousId: `m1_${'a'.repeat(43)}`,
  appVersion: '1.4.0-beta.2+build.7',
  architecture: 'x64',
  eventId: '0F8FAD5B-D9CB-469F-A165-70867728950E',
  osMajor: '010.3',
  platform: 'linux',
};
const daily = createDesktopDailyActiveEvent(VALUES);
const firstRun = createDesktopFirstRunEvent({ ...VALUES, retentionId: `r1_${'b'.repeat(32)}` });
const { retention_id: _, ...unfollowed } = firstRun;
const earlier = { ...daily, schema_version: 1, properties: { ...daily.properties, notice_version: 1 } };
const withProperties = (more: object) => ({ ...daily, properties: { ...daily.properties, ...more } });
/**
 * Turns round only the outer members. That spoils a current event, whose order counts, but not one
 * of the first schema.
 */
const reversed = (record: object) => Object.fromEntries(Object.entries(record).toReversed());

test.each([
  ['a daily event', daily, true],
  ['a first event', firstRun, true],
  ['members in another order', reversed(daily), false],
  ['something more', withProperties({ path: '/home/ada' }), false],
  ['a system that tells more', withProperties({ os_major: '10.3' }), false],
  ['a name that is longer', { ...daily, anonymous_id: `m1_${'a'.repeat(65)}` }, false],
  ['a day that never was', { ...daily, activity_day: '2024-02-30' }, false],
  ['a first event without its second name', unfollowed, false],
  ['a daily event of the first schema', reversed(earlier), true],
  ['one with a second name', { ...earlier, retention_id: firstRun.retention_id }, false],
  ['a later schema', { ...daily, schema_version: 3 }, false],
  ['nothing', null, false],
])('%s may leave: %#', (_name, event, expected) => {
  // Sent through JSON first, since waiting events are read back as plain data.
  expect(isDesktopTelemetryEvent(JSON.parse(JSON.stringify(event)))).toBe(expected);
});

test.each([
  ['10.0.22631', '10'],
  [' 6.8.0-45-generic', '6'],
  ['007', '7'],
  ['1234.1', 'unknown'],
  ['', 'unknown'],
])('of the system version %j only %j is told', (version, major) => {
  expect(normalizeDesktopOsMajor(version)).toBe(major);
});
