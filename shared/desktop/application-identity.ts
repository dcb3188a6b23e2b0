/*
 * Keeps one fixed policy per build channel and combines it with a target to say what the
 * application is called, where it looks for updates and what proof its build needs. The channel
 * picks the names, the audience and the update channel; the platform picks the kind of security
 * evidence. Releases and targets go through their own assertions before anything is derived from
 * them. The policies, identities and security requirements handed out are frozen, and no call
 * depends on an earlier one.
 */
import { getDesktopTargetUpdateFeedUrl } from './distribution-contract.ts';
import {
  assertDesktopTarget,
  type DesktopArchitecture,
  type DesktopPlatform,
  type DesktopTarget,
} from './platform-contract.ts';
import {
  assertDesktopReleaseIdentity,
  isDesktopBuildChannel,
  type DesktopBuildChannel,
  type DesktopPublishedChannel,
} from './release-identity.ts';

/** Each channel is an application of its own: it runs beside the others and keeps its own data. */
export interface DesktopApplicationChannelPolicy {
  readonly applicationId: string;
  readonly applicationName: string;
  /** Name of the folder inside the system's folder for application data. */
  readonly userDataName: string;
  readonly releaseChannel: DesktopPublishedChannel | null;
  readonly releaseAudience: 'local' | 'restricted' | 'public';
  readonly updateChannel: DesktopPublishedChannel | null;
  readonly published: boolean;
}

/** The application that one release becomes on one target. */
interface DesktopApplicationIdentity extends Pick<
  DesktopApplicationChannelPolicy,
  'applicationId' | 'applicationName' | 'userDataName' | 'updateChannel'
> {
  readonly platform: DesktopPlatform;
  readonly arch: DesktopArchitecture;
  /**
   * Null on the dev channel, otherwise the `buildId` of the release, such as "187".
   */
  readonly platformBuildNumber: string | null;
  readonly updateFeedUrl: string | null;
}

/** What a build must prove before it is handed out. */
export interface DesktopTargetSecurityPolicy {
  readonly kind: (typeof SECURITY_KIND_BY_PLATFORM)[DesktopPlatform];
  readonly requiresDeveloperIdSignature: boolean;
  readonly requiresNotarization: boolean;
  readonly requiresAuthenticodeSignature: boolean;
  readonly requiresTrustedTimestamp: boolean;
  readonly allowsUnsignedDistribution: boolean;
  readonly requiresProvenanceAttestation: boolean;
}

/**
 * Artifact descriptors demand evidence of the same kind, so a changed value here also changes what
 * they accept. The literal types let `kind` tell the shapes of evidence apart.
 */
export const SECURITY_KIND_BY_PLATFORM = {
  macos: 'apple',
  windows: 'authenticode',
  linux: 'linux',
} as const;

/**
 * The other channels append a suffix to this, so a change here moves the ids of all three.
 */
const STABLE_APPLICATION_ID = 'app.marrovek.desktop';

/**
 * Each entry is frozen because callers receive the entry itself and not a copy; a write by one of
 * them would otherwise reach them all.
 */
const POLICY_BY_CHANNEL: Readonly<Record<DesktopBuildChannel, DesktopApplicationChannelPolicy>> = {
  dev: Object.freeze({
    applicationId: `${STABLE_APPLICATION_ID}.dev`,
    applicationName: 'MarroVek Development',
    userDataName: 'marrovek-development',
    releaseChannel: null,
    releaseAudience: 'local',
    updateChannel: null,
    published: false,
  }),
  internal: Object.freeze({
    applicationId: `${STABLE_APPLICATION_ID}.internal`,
    applicationName: 'MarroVek Internal',
    userDataName: 'marrovek-internal',
    releaseChannel: 'internal',
    releaseAudience: 'restricted',
    updateChannel: 'internal',
    published: true,
  }),
  stable: Object.freeze({
    applicationId: STABLE_APPLICATION_ID,
    applicationName: 'MarroVek',
    userDataName: 'marrovek',
    releaseChannel: 'stable',
    releaseAudience: 'public',
    updateChannel: 'stable',
    published: true,
  }),
};

/**
 * Takes `unknown` so that a channel from outside the type system ends in an error and not in an
 * undefined policy.
 */
export function getDesktopApplicationChannelPolicy(channel: unknown): DesktopApplicationChannelPolicy {
  if (isDesktopBuildChannel(channel)) return POLICY_BY_CHANNEL[channel];
  throw new Error(`Unsupported MarroVek Desktop build channel: ${String(channel)}`);
}

/**
 * Both inputs are checked at run time, since they may come from parsed data. The channel is taken
 * from the release, so it can't disagree with the build number beside it.
 */
export function resolveDesktopApplicationIdentity(given: {
  releaseIdentity: unknown;
  target: unknown;
}): DesktopApplicationIdentity {
  const { channel, buildId } = assertDesktopReleaseIdentity(given.releaseIdentity);
  const target = assertDesktopTarget(given.target);
  const { applicationId, applicationName, userDataName, updateChannel } = POLICY_BY_CHANNEL[channel];
  return Object.freeze({
    platform: target.platform,
    arch: target.arch,
    applicationId,
    applicationName,
    userDataName,
    updateChannel,
    platformBuildNumber: channel === 'dev' ? null : buildId,
    updateFeedUrl: getDesktopTargetUpdateFeedUrl({ channel, target }),
  });
}

/**
 * Signing with a Developer ID and notarization go together, and are asked only of public macOS
 * builds. An internal macOS build is published but restricted, so of the `requires` flags only
 * `requiresProvenanceAttestation` is true for it; a dev build has none of them set.
 */
export function getDesktopTargetSecurityPolicy(given: {
  channel: DesktopBuildChannel;
  target: DesktopTarget;
}): DesktopTargetSecurityPolicy {
  const { published, releaseAudience } = getDesktopApplicationChannelPolicy(given.channel);
  const { platform } = assertDesktopTarget(given.target);
  const isPublicMacosBuild = releaseAudience === 'public' && platform === 'macos';
  return Object.freeze({
    kind: SECURITY_KIND_BY_PLATFORM[platform],
    requiresDeveloperIdSignature: isPublicMacosBuild,
    requiresNotarization: isPublicMacosBuild,
    requiresAuthenticodeSignature: false,
    requiresTrustedTimestamp: false,
    allowsUnsignedDistribution: platform === 'windows',
    requiresProvenanceAttestation: published,
  });
}
