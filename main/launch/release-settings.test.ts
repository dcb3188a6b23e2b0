import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { readReleaseSettings } from './release-settings.ts';

function read(file: string | null) {
  vi.spyOn(console, 'error').mockReturnValue();
  const { facts } = createFakeRuntime({ folder: makeTestFolder() }).runtime;
  const resources = path.join(facts.folders.application, 'resources');
  mkdirSync(resources, { recursive: true });
  if (file !== null) writeFileSync(path.join(resources, 'release-settings.json'), file);
  return readReleaseSettings(facts);
}

test.each([
  ['https://feedback.example/f/7', 'https://feedback.example/f/7'],
  ['http://127.0.0.1:8080/f/', 'http://127.0.0.1:8080/f/'],
  ['http://feedback.example', null],
  ['https://user:word@feedback.example', null],
  ['feedback.example', null],
  ['', null],
  [7, null],
])('takes %j as %j', (feedbackAddress, usable) => {
  expect(read(JSON.stringify({ feedbackAddress })).feedbackAddress).toBe(usable);
});

test.each([null, '', '{"updateKeys": ["k"', '[]', '{"updateKeys": 1, "telemetryAddress": null}'])(
  'a file with %j offers no service',
  (file) => {
    const none = { updateAddress: null, telemetryAddress: null, feedbackAddress: null };
    expect(read(file)).toEqual({ ...none, updateKeys: [] });
  },
);
