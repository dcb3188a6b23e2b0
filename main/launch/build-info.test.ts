/*
 * Checks which build identity the loader accepts, for packages and for runs from sources, and what
 * a channel hands to the runtime. Each test starts in a new folder; `write` puts a JSON record
 * under its `application` folder, and `load` reads it through the facts of a fake runtime on that
 * folder. The records are overwritten step by step within a test, so the order of its lines
 * matters.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { resolveDesktopBuildIdentity } from '#shared/desktop/desktop-build-identity.ts';
import { configureDesktopApplicationIdentity, loadDesktopBuildInfo } from './build-info.ts';

/**
 * Eight digits five times make the 40 that a full commit hash has.
 */
const commitSha = 'c0ffee00'.repeat(5);
const internal = resolveDesktopBuildIdentity({
  baseVersion: '1.2.3',
  channel: 'internal',
  commitSha,
  buildNumber: 187,
});
const development = resolveDesktopBuildIdentity({ baseVersion: '1.2.3', channel: 'dev', commitSha });

let folder: string;
beforeEach(() => {
  folder = makeTestFolder();
  mkdirSync(path.join(folder, 'application/generated'), { recursive: true });
});
afterEach(() => {
  // Takes the spy off `console.warn`, so that its calls are not counted in another test.
  vi.restoreAllMocks();
});

const write = (name: string, content: unknown) =>
  writeFileSync(path.join(folder, 'application', name), JSON.stringify(content));

const load = (packaged: boolean, version: string) =>
  loadDesktopBuildInfo({ facts: createFakeRuntime({ folder, packaged, version }).runtime.facts });

test('a packaged build starts only with the identity of its own version', () => {
  expect(() => load(true, '1.2.3')).toThrow(
    'Packaged MarroVek Desktop is missing valid build-info.json: ENOENT',
  );
  // The version still matches here; the altered `buildId` alone is enough to be refused.
  write('build-info.json', { ...internal, buildId: 187 });
  expect(() => load(true, internal.version)).toThrow(
    'buildId does not match the canonical internal release identity',
  );
  write('build-info.json', internal);
  expect(() => load(true, '1.2.4')).toThrow(
    'Packaged Desktop version 1.2.4 does not match Build Identity 1.2.3-internal.187.',
  );
  expect(load(true, internal.version)).toEqual(internal);
});

test('a build from sources takes the generated development identity, else derives one without git', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // No git answer is expected in the test folder: the hash becomes 40 zeros, and a status that
  // cannot be read counts as dirty.
  const derived = {
    version: '2.0.0-dev.g00000000.dirty',
    commitSha: '0'.repeat(40),
    platformBuildNumber: null,
  };

  expect(load(false, '2.0.0')).toMatchObject(derived);
  write('generated/desktop-build-info.json', internal);
  // A valid record of another channel is passed over without a warning; the broken one below
  // causes exactly one.
  expect(load(false, '2.0.0')).toMatchObject(derived);
  expect(warn).not.toHaveBeenCalled();
  write('generated/desktop-build-info.json', { ...development, product: 'something' });
  expect(load(false, '2.0.0')).toMatchObject(derived);
  expect(warn).toHaveBeenCalledOnce();
  write('generated/desktop-build-info.json', development);
  // The record says 1.2.3 and the runtime 2.0.0: only packages must agree on the version.
  expect(load(false, '2.0.0')).toEqual(development);
});

test('each channel runs under its own name with its own data', () => {
  const fake = createFakeRuntime({ folder });
  const { userDataPath } = configureDesktopApplicationIdentity({
    runtime: fake.runtime,
    channel: development.channel,
  });
  expect(userDataPath).toBe(path.join(folder, 'data/marrovek-development'));
  expect(fake.identity).toEqual({
    name: 'MarroVek Development',
    dataFolder: userDataPath,
    applicationId: 'app.marrovek.desktop.dev',
  });
});
