/*
 * Follows three builds made from the same facts, one per channel, through naming, checking and
 * publishing. The builds are resolved once, when the module loads, and are shared by the tests;
 * cases that need a faulty one spread it into a new object. Messages and fault lists are compared
 * as text, so a reworded message fails here.
 */
import { expect, test } from 'vitest';
import {
  assertDesktopBuildInfo,
  createDesktopBuildR2Prefix,
  createDesktopBuildReleaseName,
  createDesktopBuildTag,
  getDesktopBuildChannelPolicy,
  inspectDesktopBuildInfo,
  resolveDesktopBuildIdentity,
  toDesktopReleaseIdentity,
} from './desktop-build-identity.ts';
import { resolveDesktopApplicationIdentity } from './application-identity.ts';
import { createDesktopTargetFromProcess } from './platform-contract.ts';

const commitSha = '0123456789abcdef0123456789abcdef01234567';
const builtAt = '2025-03-01T12:00:00Z';
const facts = { baseVersion: '1.4.2', commitSha, builtAt, buildNumber: 187 };
/**
 * The untidy channel and the uppercase commit must be normalized: the same stable build comes out
 * as from clean facts.
 */
const stable = resolveDesktopBuildIdentity({
  ...facts,
  channel: ' Stable ',
  commitSha: commitSha.toUpperCase(),
});
/**
 * Only a dev build may come from a dirty tree; its version then ends in ".dirty". The same flag on
 * a stable build is refused below.
 */
const dev = resolveDesktopBuildIdentity({ ...facts, channel: 'dev', sourceDirty: true });
const internal = resolveDesktopBuildIdentity({ ...facts, channel: 'internal' });

test.each([
  { build: dev, version: '1.4.2-dev.g01234567.dirty', tag: null, name: 'marrovek 1.4.2-dev.g01234567.dirty' },
  {
    build: internal,
    version: '1.4.2-internal.187',
    tag: 'v1.4.2-internal.187',
    name: 'MarroVek 1.4.2 Internal (187)',
  },
  { build: stable, version: '1.4.2', tag: 'v1.4.2', name: 'MarroVek 1.4.2' },
])('names $version', ({ build, version, tag, name }) => {
  // The trip through JSON imitates reading the record from a file. Null survives it, where an
  // undefined `platformBuildNumber` would vanish.
  expect(assertDesktopBuildInfo(JSON.parse(JSON.stringify(build)))).toEqual(build);
  // The time was given without milliseconds; the canonical form has them.
  expect(build).toMatchObject({ version, builtAt: '2025-03-01T12:00:00.000Z' });
  expect(createDesktopBuildTag(build)).toBe(tag);
  expect(createDesktopBuildReleaseName(build)).toBe(name);
});

test.each([
  [{ sourceDirty: true }, 'Published MarroVek Desktop builds require a clean source tree.'],
  [{ buildNumber: '01' }, 'Published Desktop builds require a positive numeric CI build number.'],
  [{ baseVersion: '1.4.2-beta' }, 'Desktop base version must be stable SemVer; received 1.4.2-beta'],
  [{ builtAt: 'yesterday' }, 'Invalid Desktop build timestamp: yesterday'],
])('refuses to publish %j', (change, message) => {
  expect(() => resolveDesktopBuildIdentity({ ...facts, channel: 'stable', ...change })).toThrow(message);
});

// The faults must match as a whole list. A numeric `buildId` of 187 also differs from the
// `platformBuildNumber` "187", yet gives one fault, because the build number is compared only once
// the release fields are in order. In the last case "Stable" is refused, although resolving would
// have accepted it: inspection doesn't normalize.
test.each([
  [{ buildId: 187 }, ['buildId does not match the canonical stable release identity']],
  [{ builtAt }, ['builtAt must be a canonical UTC ISO timestamp']],
  [{ version: '1.4.3' }, ['version does not match the canonical stable release identity']],
  [{ platformBuildNumber: null }, ['platformBuildNumber does not match the canonical stable build identity']],
  [
    { os: 'x', arch: 'y', channel: 'Stable', schemaVersion: 2 },
    [
      'build info contains unsupported fields: arch, os',
      'schemaVersion must be 1',
      'channel must be dev, internal, or stable',
    ],
  ],
])('finds what is wrong with %j', (change, faults) => {
  expect(inspectDesktopBuildInfo({ ...stable, ...change })).toEqual(faults);
});

// The dev channel has no feed at all. The patterns leave the host open and fix only the path.
test('each published channel has an update feed for each target', () => {
  const windows = createDesktopTargetFromProcess({ platform: 'win32', arch: 'x64' });
  expect(getDesktopBuildChannelPolicy('dev', windows).updateFeedUrl).toBeNull();
  const releaseIdentity = toDesktopReleaseIdentity(internal);
  expect(resolveDesktopApplicationIdentity({ releaseIdentity, target: windows })).toMatchObject({
    applicationName: 'MarroVek Internal',
    platformBuildNumber: '187',
    updateFeedUrl: expect.stringMatching(/^https:\/\/[^/]+\/desktop\/internal\/windows\/x64\/nsis\/latest$/),
  });
  // Without a target the policy is that of macOS on arm64, whose feed path names neither
  // architecture nor track.
  expect(getDesktopBuildChannelPolicy('stable')).toMatchObject({
    updateFeedUrl: expect.stringMatching(/^https:\/\/[^/]+\/desktop\/stable\/mac\/latest$/),
    requiresNotarization: true,
  });
  expect(createDesktopBuildR2Prefix(internal)).toBe('desktop/internal/mac/v1.4.2-internal.187');
});
