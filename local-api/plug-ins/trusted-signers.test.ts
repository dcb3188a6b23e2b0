/*
 * Checks when the key for tests is trusted and when a release with packs may go out, with
 * environments passed in so that the one of the machine plays no part.
 */
import { expect, test } from 'vitest';
import { assertViewerPackReleaseTrust, listTrustedSigners } from './trusted-signers.ts';

const KEY = { MARROVEK_VIEWER_PACK_TEST_PUBLIC_KEY: 'key' };
const WISH = { ...KEY, MARROVEK_VIEWER_PACK_ALLOW_TEST_KEYS: '1' };

test.each([
  ['a build from sources that wants it', false, WISH, ['marrovek-test-local of marrovek-test']],
  ['one that does not say so', false, KEY, []],
  ['one that says it otherwise', false, { ...WISH, MARROVEK_VIEWER_PACK_ALLOW_TEST_KEYS: 'true' }, []],
  ['a release, whatever the environment says', true, WISH, []],
])('%s trusts the key for tests, or not', (_, isPackaged, environment, expected) => {
  const signers = listTrustedSigners(isPackaged, environment);
  // The whole list is compared, so a signer added to the built-in ones would fail each row.
  expect(signers.map(({ keyId, publisher }) => `${keyId} of ${publisher}`)).toEqual(expected);
});

test('a release with packs trusts somebody', () => {
  expect(() => assertViewerPackReleaseTrust(true, [])).toThrow('Viewer Pack release check failed');
  assertViewerPackReleaseTrust(true, listTrustedSigners(false, WISH));
  assertViewerPackReleaseTrust(false, []);
});
