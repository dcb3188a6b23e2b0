/*
 * Runs one table of cases through the resolver for a Linux x64 target and compares one string for
 * each: the code of the refusal if there is one, else the feed address. Packaged builds have to
 * ignore the environment, and unpackaged ones depend on it.
 */
import { expect, test } from 'vitest';
import { createDesktopTarget } from '#shared/desktop/platform-contract.ts';
import { resolveDesktopUpdateConfiguration } from './update-configuration.ts';

const published = { updateAddress: 'https://releases.example/marrovek', updateKeys: ['key'] };
/**
 * The outer spaces and the final slash are there to be stripped; the last case expects the address
 * without them.
 */
const tried = { MARROVEK_DESKTOP_DEV_UPDATE_URL: ' http://127.0.0.1:8080/latest/ ' };
/**
 * The address alone changes nothing: without this switch, `tried` leaves a build from sources
 * disabled.
 */
const forced = { ...tried, MARROVEK_DESKTOP_FORCE_DEV_UPDATE_CONFIG: 'yes' };
const LATEST = 'https://releases.example/marrovek/desktop';

test.each([
  ['stable', true, published, {}, `${LATEST}/stable/linux/x64/appimage/latest`],
  ['internal', true, published, forced, `${LATEST}/internal/linux/x64/appimage/latest`],
  ['stable', true, { ...published, updateKeys: [] }, {}, 'UPDATES_UNPUBLISHED'],
  ['stable', true, { ...published, updateAddress: null }, {}, 'UPDATES_UNPUBLISHED'],
  ['dev', true, published, forced, 'UPDATES_IN_DEVELOPMENT'],
  ['dev', false, published, tried, 'UPDATES_IN_DEVELOPMENT'],
  [
    'dev',
    false,
    published,
    { ...forced, MARROVEK_DESKTOP_FORCE_DEV_UPDATE_CONFIG: 'TRUE' },
    'UPDATES_IN_DEVELOPMENT',
  ],
  ['dev', false, published, forced, 'http://127.0.0.1:8080/latest'],
] as const)('a build of the channel “%s”, packed: %s, with %j and %j, finds %s', (...given) => {
  const [channel, packaged, settings, environment, expected] = given;
  const { feedUrl, disabled } = resolveDesktopUpdateConfiguration({
    packaged,
    buildInfo: { channel },
    target: createDesktopTarget({ platform: 'linux', arch: 'x64' }),
    settings: { ...settings, telemetryAddress: null, feedbackAddress: null },
    environment,
  });
  // A refusal comes with a null feed, so the code is looked at first.
  expect(disabled?.code ?? feedUrl).toBe(expected);
});
