/*
 * Checks which cloud addresses are accepted, given a release file, environment variables or a bare
 * configuration. The loader tests go through load, which builds a fresh application folder and
 * passes an explicit environment, so variables of the machine that runs them play no part. The
 * last test needs no folder and asks acceptCloudApiBase directly.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { acceptCloudApiBase, loadDesktopCloudConfiguration } from './cloud-configuration.ts';

const LOCAL = {
  schemaVersion: 1,
  apiBase: 'http://localhost:4400/api/v1/',
  webOrigin: 'http://localhost:4401',
};
const ENVIRONMENT = {
  DESKTOP_CLOUD_API_URL: 'http://127.0.0.1:5500/api/v1',
  DESKTOP_CLOUD_WEB_URL: 'http://127.0.0.1:5501',
};

/**
 * A null release writes no file, which the loader meets as ENOENT.
 */
function load(release: unknown, packaged = true, environment = {}) {
  const application = makeTestFolder();
  mkdirSync(path.join(application, 'dist'));
  if (release !== null) {
    writeFileSync(path.join(application, 'dist/desktop-cloud.json'), JSON.stringify(release));
  }
  const folders = { application, resources: application, applicationData: '', documents: '' };
  return loadDesktopCloudConfiguration({ packaged, folders }, environment);
}

test('a release obeys its file, and a build from sources the environment first', () => {
  const local = { apiBase: 'http://localhost:4400/api/v1', webOrigin: 'http://localhost:4401' };
  expect(load(LOCAL, true, ENVIRONMENT)).toEqual(local);
  expect(load(LOCAL, false)).toEqual(local);
  expect(load(LOCAL, false, ENVIRONMENT)?.apiBase).toBe(ENVIRONMENT.DESKTOP_CLOUD_API_URL);
  // The environment is parsed outside the loader's try block, so this error reaches the caller,
  // whereas a bad file gives null.
  expect(() => load(LOCAL, false, { DESKTOP_CLOUD_API_URL: 'here' })).toThrow('are not configured');
});

// The version is compared strictly, so the text '1' fails; the address cases throw while parsing
// and are caught.
test.each([
  null,
  { ...LOCAL, schemaVersion: '1' },
  { ...LOCAL, apiBase: 'http://localhost:4400/' },
  { ...LOCAL, apiBase: 'http://elsewhere.test/api/v1' },
  { ...LOCAL, webOrigin: 'http://localhost:4401/pages' },
  { ...LOCAL, webOrigin: 'http://localhost:4401/?a=1' },
])('with %j there is no cloud', (release) => expect(load(release)).toBeNull());

test('programs on this computer are trusted only where the service itself runs here', () => {
  const released = { apiBase: 'https://cloud.example/api/v1', webOrigin: 'https://cloud.example' };
  // Port 1 differs from the configured 4400: what counts is that both addresses are local.
  expect(acceptCloudApiBase('http://localhost:1/api/v1', LOCAL)).toBe('http://localhost:1/api/v1');
  expect(acceptCloudApiBase('http://localhost:1/api/v1', released)).toBeNull();
});
