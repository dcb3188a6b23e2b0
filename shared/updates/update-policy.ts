/*
 * Decides whether an offered version may replace the installed one. Channel and versions are
 * checked first, and if one is unusable the decision names it and stops there. Otherwise
 * precedence and channel fit are worked out separately, and both must agree before the update is
 * allowed.
 */
import compare from 'semver/functions/compare.js';
import parse from 'semver/functions/parse.js';
import type { SemVer } from 'semver';
import { isDesktopBuildChannel, type DesktopBuildChannel } from '../desktop/release-identity.ts';

type Input = 'channel' | 'currentVersion' | 'candidateVersion';

/** What becomes of a version that a feed offers. */
export interface DesktopUpdateDecision {
  readonly allowed: boolean;
  readonly relation: 'newer' | 'same' | 'older' | 'invalid';
  /** Both versions are of the kind that the channel publishes. */
  readonly channelCompatible: boolean;
  readonly channel: DesktopBuildChannel | null;
  readonly currentVersion: string | null;
  readonly candidateVersion: string | null;
  /**
   * Empty unless `relation` is "invalid".
   */
  readonly invalid: readonly Input[];
}

const FITS: Readonly<Record<DesktopBuildChannel, (version: SemVer) => boolean>> = {
  stable: ({ prerelease, build }) => prerelease.length === 0 && build.length === 0,
  // Takes 1.4.2-internal.188, but not internal.0, internal.188.1 or anything with build metadata.
  internal: ({ prerelease: [name, number, ...rest], build }) =>
    name === 'internal' && typeof number === 'number' && number > 0 && rest.length + build.length === 0,
  dev: ({ prerelease }) => prerelease.length > 0,
};

/** Installed versions only move forward, and only within their channel. */
export function evaluateDesktopUpdateCandidate(
  given: Readonly<Record<Input, unknown>>,
): DesktopUpdateDecision {
  const channel = isDesktopBuildChannel(given.channel) ? given.channel : null;
  const current = parseVersion(given.currentVersion);
  const candidate = parseVersion(given.candidateVersion);
  const parsed = { channel, currentVersion: current?.raw ?? null, candidateVersion: candidate?.raw ?? null };
  if (!channel || !current || !candidate) {
    // The keys of `parsed` are the input names, so each null points at the input that failed.
    const invalid = (Object.keys(parsed) as Input[]).filter((name) => parsed[name] === null);
    return Object.freeze({
      ...parsed,
      allowed: false,
      relation: 'invalid',
      channelCompatible: false,
      invalid,
    });
  }
  // `compare` gives -1, 0 or 1, which becomes an index: 1.5.0 over 1.4.2 gives 1, so entry 2,
  // "newer". Build metadata does not count.
  const relation = (['older', 'same', 'newer'] as const)[compare(candidate, current) + 1]!;
  // The installed version must fit too: a prerelease on the stable channel is offered nothing.
  const channelCompatible = FITS[channel](current) && FITS[channel](candidate);
  const allowed = relation === 'newer' && channelCompatible;
  return Object.freeze({ ...parsed, allowed, relation, channelCompatible, invalid: [] });
}

/** The library also reads "v1.4.2", forgives blanks, and takes numbers that are too large for texts. */
function parseVersion(text: unknown): SemVer | null {
  const version = typeof text === 'string' && /^\d\S*$/.test(text) ? parse(text) : null;
  // A number beyond the safe range stays a text of digits, as in internal.9007199254740993, and
  // would be compared as text. A part with a non-digit, such as "preview", is a real name and
  // passes.
  const isExact = version?.prerelease.every((part) => typeof part === 'number' || /\D/.test(part));
  return isExact ? version : null;
}
