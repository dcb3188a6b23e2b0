/*
 * Checks the German output of each formatter, with and without options.
 */
import { expect, test } from 'vitest';
import { createLocaleFormatters } from './locale-formatters.ts';

test('writes as the language does, with the options of each call', () => {
  const { formatNumber, formatDate, formatRelativeTime, formatList, getCollator } =
    createLocaleFormatters('de');
  // Too large for an exact number; as a bigint it keeps its last digits.
  expect(formatNumber(12_345_678_901_234_567_890n)).toBe('12.345.678.901.234.567.890');
  expect(formatNumber(0.5, { style: 'percent' })).toBe('50\u00a0%');
  // The same value as above without options must not get the percent formatter that was kept from
  // that call.
  expect(formatNumber(0.5)).toBe('0,5');

  const moment = '2026-12-24T12:00:00Z';
  const options = { dateStyle: 'long', timeZone: 'UTC' } as const;
  for (const value of [moment, Date.parse(moment), new Date(moment)]) {
    expect(formatDate(value, options)).toBe('24. Dezember 2026');
  }
  expect(formatRelativeTime(-1, 'day')).toBe('vor 1 Tag');
  expect(formatRelativeTime(-1, 'day', { numeric: 'auto' })).toBe('gestern');
  expect(formatList(['a', 'b', 'c'])).toBe('a, b und c');
  // Sorting by character code would put ä after z.
  expect(['z', 'ä', 'a'].toSorted(getCollator().compare)).toEqual(['a', 'ä', 'z']);
});
