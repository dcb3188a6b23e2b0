/*
 * Extends a release identity with the platform's build number, and checks, names and places builds
 * by that record. `resolveDesktopBuildIdentity` makes a record from facts; the other way in is a
 * value of unknown origin, which `inspectDesktopBuildInfo` examines and `assertDesktopBuildInfo`
 * turns into an error if there are faults. The functions for tag, name and storage folder all pass
 * through `toDesktopReleaseIdentity`, so a malformed record throws before anything is derived from
 * it. Channel policies are separate: they need a channel and a target, but no record.
 */
import {
  getDesktopApplicationChannelPolicy,
  getDesktopTargetSecurityPolicy,
  type DesktopApplicationChannelPolicy,
  type DesktopTargetSecurityPolicy,
} from './application-identity.ts';
import { getDesktopTargetUpdateFeedUrl } from './distribution-contract.ts';
import { createDesktopTarget, type DesktopTarget } from './platform-contract.ts';
import {
  createDesktopReleaseName,
  createDesktopReleaseTag,
  inspectDesktopReleaseIdentity,
  inspectFieldNames,
  listFaults,
  RELEASE_IDENTITY_FIELDS,
  resolveDesktopReleaseIdentity,
  type DesktopBuildChannel,
  type DesktopReleaseFacts,
  type DesktopReleaseIdentity,
} from './release-identity.ts';

/** Which build this is; every packaged application carries the record as "build-info.json". */
export type DesktopBuildInfo = DesktopReleaseIdentity &
  Readonly<{
    /** The `buildId` of a published build. */
    platformBuildNumber: string | null;
  }>;

type DesktopBuildChannelPolicy = DesktopApplicationChannelPolicy &
  Pick<DesktopTargetSecurityPolicy, 'requiresDeveloperIdSignature' | 'requiresNotarization'> & {
    readonly updateFeedUrl: string | null;
  };

/**
 * The build number is derived and never taken from the facts, so it can't contradict the channel
 * or `buildId`.
 */
export function resolveDesktopBuildIdentity(facts: DesktopReleaseFacts): DesktopBuildInfo {
  const identity = resolveDesktopReleaseIdentity(facts);
  return Object.freeze({ ...identity, platformBuildNumber: platformBuildNumberOf(identity) });
}

/** The rules that the value breaks; none for a build identity. */
export function inspectDesktopBuildInfo(value: unknown): readonly string[] {
  // Arrays need a test of their own, since `typeof` calls them objects too.
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    return ['build info must be an object'];
  }
  // Field names are checked on the whole value, because the picking below drops the unknown ones
  // and would hide them.
  const faults = inspectFieldNames(value, [...RELEASE_IDENTITY_FIELDS, 'platformBuildNumber'], 'build info');
  const info = value as DesktopBuildInfo;
  const releaseFaults = inspectDesktopReleaseIdentity(pickReleaseIdentity(info));
  // The build number is derived from `channel` and `buildId`; while the release fields are faulty,
  // comparing it would only add a misleading second fault.
  if (releaseFaults.length > 0) return [...faults, ...releaseFaults];
  if (info.platformBuildNumber !== platformBuildNumberOf(info)) {
    faults.push(`platformBuildNumber does not match the canonical ${info.channel} build identity`);
  }
  return faults;
}

/**
 * Reports all faults found in one error. The result is a frozen copy, so the caller's own object
 * stays as it was.
 */
export function assertDesktopBuildInfo(value: unknown): DesktopBuildInfo {
  const faults = inspectDesktopBuildInfo(value);
  if (faults.length > 0) throw new Error(listFaults('Invalid MarroVek Desktop build identity:', faults));
  return Object.freeze({ ...(value as DesktopBuildInfo) });
}

/**
 * The extra build number is left out, which gives the shape that the release functions work with.
 */
export function toDesktopReleaseIdentity(buildInfo: unknown): DesktopReleaseIdentity {
  return Object.freeze(pickReleaseIdentity(assertDesktopBuildInfo(buildInfo)));
}

/**
 * Null for a dev build, which has no tag; "v1.4.2-internal.187" for an internal one.
 */
export function createDesktopBuildTag(buildInfo: unknown): string | null {
  return createDesktopReleaseTag(toDesktopReleaseIdentity(buildInfo));
}

/**
 * Unlike the tag, a name exists for dev builds too.
 */
export function createDesktopBuildReleaseName(buildInfo: unknown): string {
  return createDesktopReleaseName(toDesktopReleaseIdentity(buildInfo));
}

/** Where the release storage keeps the files of a published build. */
export function createDesktopBuildR2Prefix(buildInfo: unknown, platformKey = 'mac'): string {
  const identity = toDesktopReleaseIdentity(buildInfo);
  const tag = createDesktopReleaseTag(identity);
  // Without this check the folder of a dev build would end in the text "null".
  if (tag === null) throw new Error('Development builds are never published.');
  return `desktop/${identity.channel}/${platformKey}/${tag}`;
}

/** How a build of the channel behaves on a target; each target has an update feed of its own. */
export function getDesktopBuildChannelPolicy(
  channel: DesktopBuildChannel,
  target: DesktopTarget = createDesktopTarget({ platform: 'macos', arch: 'arm64' }),
): DesktopBuildChannelPolicy {
  // The lookup throws on an unknown channel, before the security policy or the feed is worked out.
  const policy = getDesktopApplicationChannelPolicy(channel);
  const { requiresDeveloperIdSignature, requiresNotarization } = getDesktopTargetSecurityPolicy({
    channel,
    target,
  });
  return Object.freeze({
    ...policy,
    updateFeedUrl: getDesktopTargetUpdateFeedUrl({ channel, target }),
    requiresDeveloperIdSignature,
    requiresNotarization,
  });
}

/**
 * Used both to make a record and to check one, so the two can't drift apart.
 */
function platformBuildNumberOf({ channel, buildId }: DesktopReleaseIdentity): string | null {
  return channel === 'dev' ? null : buildId;
}

/**
 * Follows the shared list of fields, so a field added there is carried along. One that the value
 * lacks becomes undefined here, and is left for the inspection to judge.
 */
function pickReleaseIdentity(info: DesktopBuildInfo): DesktopReleaseIdentity {
  const fields = RELEASE_IDENTITY_FIELDS.map((field) => [field, info[field]]);
  return Object.fromEntries(fields) as DesktopReleaseIdentity;
}
