/*
 * Runs the update policy over a table of channels and version pairs, with the expected relation
 * and compatibility in the last two columns. The two are judged apart: a beta can be newer than a
 * stable version and still not fit its channel.
 */
import { expect, test } from 'vitest';
import { evaluateDesktopUpdateCandidate } from './update-policy.ts';

test.each([
  ['stable', '1.4.2', '1.5.0', 'newer', true],
  ['stable', '1.4.2', '1.4.2', 'same', true],
  ['stable', '1.4.2', '1.4.1', 'older', true],
  ['stable', '1.4.2', '1.5.0-beta.1', 'newer', false],
  ['stable', '1.4.2', '1.5.0+build.7', 'newer', false],
  ['stable', '1.4.2', 'v1.5.0', 'invalid', false],
  ['stable', ' 1.4.2', '1.5.0', 'invalid', false],
  ['stable', '1.4.2', '', 'invalid', false],
  ['internal', '1.4.2-internal.187', '1.4.2-internal.188', 'newer', true],
  ['internal', '1.4.2-internal.187', '1.4.3-internal.1', 'newer', true],
  ['internal', '1.4.2-internal.187', '1.4.2', 'newer', false],
  ['internal', '1.4.2-internal.187', '1.4.2-internal.0', 'older', false],
  ['internal', '1.4.2-internal.187', '1.4.2-internal.01', 'invalid', false],
  ['internal', '1.4.2-internal.187', '1.4.2-internal.188.1', 'newer', false],
  ['internal', '1.4.2-internal.187', '1.4.2-internal.9007199254740993', 'invalid', false],
  ['dev', '0.2.1-dev.preview', '0.3.0-preview.1', 'newer', true],
  ['dev', '0.2.1-dev.preview', '0.3.0', 'newer', false],
  ['beta', '1.4.2', '1.5.0', 'invalid', false],
])('%s %j is offered %j: %s', (channel, currentVersion, candidateVersion, relation, channelCompatible) => {
  const decision = evaluateDesktopUpdateCandidate({ channel, currentVersion, candidateVersion });
  // Derived, not listed: "same" and "older" rows must be refused even where the channel fits.
  const allowed = relation === 'newer' && channelCompatible;
  // Compares these three fields only; the returned versions and the list of invalid inputs are not
  // checked here.
  expect(decision).toMatchObject({ relation, channelCompatible, allowed });
});
