/*
 * Checks how a descriptor is made from one valid Windows artifact: first what becomes of its
 * security evidence, then that a single changed field is enough for a refusal with its own
 * message.
 */
import { expect, test } from 'vitest';
import { createDesktopArtifactDescriptor } from './artifact-contract.ts';
import { createDesktopTarget } from './platform-contract.ts';

/**
 * Valid as a whole, yet its evidence is untidy on purpose: `signed` is a string and
 * `publisherNames` has spaces, a duplicate and a number. An empty file is allowed.
 */
const artifact = {
  target: createDesktopTarget({ platform: 'windows', arch: 'x64' }),
  kind: 'nsis',
  updateTrack: 'nsis',
  name: 'MarroVek-1.4.2.exe',
  bytes: 0,
  sha256: '0a'.repeat(32),
  security: { kind: 'authenticode', signed: 'yes', timestamped: true, publisherNames: [' B ', 'A', 'A', 3] },
};

test('keeps only evidence that proves something', () => {
  expect(createDesktopArtifactDescriptor(artifact)).toMatchObject({
    platform: 'windows',
    bytes: 0,
    security: { signed: false, timestamped: true, publisherNames: ['A', 'B'], digestAlgorithm: 'sha256' },
  });
});

// Each change replaces a whole top-level field. 2 ** 53 is the first integer above the safe range.
test.each([
  [{ target: { ...artifact.target, id: 'windows-arm64' } }, 'Desktop target id must be windows-x64.'],
  [{ kind: 'exe' }, 'Unsupported Desktop artifact kind: exe'],
  [{ name: '../setup.exe' }, 'Desktop artifact name must be a safe filename.'],
  [{ bytes: 2 ** 53 }, 'Desktop artifact bytes must be a non-negative safe integer.'],
  [{ sha256: '0A'.repeat(32) }, 'Desktop artifact sha256 must be a lowercase SHA-256 digest.'],
  [{ security: { kind: 'apple' } }, 'windows artifacts require authenticode security evidence.'],
])('refuses %j', (change, message) => {
  expect(() => createDesktopArtifactDescriptor({ ...artifact, ...change })).toThrow(message);
});
