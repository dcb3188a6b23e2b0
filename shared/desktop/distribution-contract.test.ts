/*
 * Pins the exact storage paths for releases, their latest builds and their catalogs, and the
 * refusal of input that would give no valid path. The expected paths are written out in full, not
 * computed, so that a change in how they are built shows up here.
 */
import { expect, test } from 'vitest';
import {
  createDesktopImmutableReleasePrefix,
  createDesktopLatestReleasePrefix,
  createDesktopReleaseCatalogKey,
} from './distribution-contract.ts';
import { createDesktopTarget } from './platform-contract.ts';

const mac = createDesktopTarget({ platform: 'macos', arch: 'arm64' });
const linux = createDesktopTarget({ platform: 'linux', arch: 'x64' });

// Installed copies know these places for ever.
test.each([
  [
    'stable',
    linux,
    'desktop/stable/linux/v1.4.2/x64',
    'desktop/stable/linux/x64/appimage/latest',
    'desktop/stable/linux/x64/appimage/releases.json',
  ],
  [
    'stable',
    mac,
    'desktop/stable/mac/v1.4.2/arm64',
    'desktop/stable/mac/latest',
    'desktop/catalog/releases.json',
  ],
  [
    'internal',
    mac,
    'desktop/internal/mac/v1.4.2/arm64',
    'desktop/internal/mac/latest',
    'desktop/internal/catalog/releases.json',
  ],
])('releases of the channel “%s” for %o lie in their places', (channel, target, release, latest, catalog) => {
  const releaseTag = 'v1.4.2';
  expect(createDesktopImmutableReleasePrefix({ releaseTag, channel, target })).toBe(release);
  // No track is given, so Linux falls back to "appimage"; the macOS paths name no track.
  expect(createDesktopLatestReleasePrefix({ channel, target })).toBe(latest);
  expect(createDesktopReleaseCatalogKey({ channel, target })).toBe(catalog);
});

// "v1/../../evil" starts like a tag, but the pattern allows no slash, so a tag can't climb out of
// its folder.
test.each([
  [{ channel: 'beta' }, 'requires internal or stable channel'],
  [{ releaseTag: '1.4.2' }, 'requires a canonical release tag'],
  [{ releaseTag: 'v1/../../evil' }, 'requires a canonical release tag'],
])('%j has no place', (change, message) => {
  // The change is spread last, so it replaces the valid value.
  const release = { releaseTag: 'v1.4.2', channel: 'stable', target: linux, ...change };
  expect(() => createDesktopImmutableReleasePrefix(release)).toThrow(message);
});
