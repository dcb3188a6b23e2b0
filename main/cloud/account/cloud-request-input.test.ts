/*
 * Pins down which loosely typed values may enter a cloud request, and in what form.
 */
import { expect, test } from 'vitest';
import {
  normalizeCloudRequestHeaders,
  requireCloudApiPath,
  requireNonEmptyString,
} from './cloud-request-input.ts';

test('a path cannot name another host', () => {
  expect(requireCloudApiPath('/projects?all=1')).toBe('/projects?all=1');
  // The second slash, the missing first one and the value that is no text each fail the same
  // check.
  for (const path of ['//elsewhere.example/', 'https://elsewhere.example/', '', null]) {
    expect(() => requireCloudApiPath(path)).toThrow('Cloud API path must be a root-relative path.');
  }
});

test('headers become texts, and empty ones disappear', () => {
  expect(normalizeCloudRequestHeaders({ 'X-Try': 1, ' ': 'blank', Range: null })).toEqual({ 'X-Try': '1' });
  // An array is an object too; unrefused, its index would become a header named '0'.
  expect(normalizeCloudRequestHeaders(['X-Try'])).toEqual({});
});

test('a required text is trimmed and never blank', () => {
  expect(requireNonEmptyString(' key ', 'Key?')).toBe('key');
  expect(() => requireNonEmptyString('  ', 'Key?')).toThrow('Key?');
});
