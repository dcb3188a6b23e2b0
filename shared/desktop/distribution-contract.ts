import { assertDesktopTarget, type DesktopPlatform, type DesktopTarget } from './platform-contract.ts';
import {
  isDesktopPublishedChannel,
  type DesktopBuildChannel,
  type DesktopPublishedChannel,
} from './release-identity.ts';

/** One line of updates: builds for one audience and target, in the form that one kind of installer reads. */
interface DesktopDistributionCoordinate {
  readonly channel: DesktopPublishedChannel;
  readonly platform: DesktopPlatform;
  readonly arch: string;
  readonly updateTrack: string;
}

interface CoordinateRequest {
  channel: unknown;
  target: unknown;
  updateTrack?: string | null;
}

// No host serves builds yet. These names can never belong to anyone, so no stranger can offer an update.
const DESKTOP_PUBLIC_DOWNLOAD_ORIGIN = 'https://downloads.marrovek.invalid';
const DESKTOP_STABLE_UPDATE_ORIGIN = 'https://updates.marrovek.invalid';

/** The storage that holds every published release, and is served under both of them. */
export const DESKTOP_RELEASE_BUCKET = 'marrovek-desktop';

const DESKTOP_UPDATE_TRACK_BY_PLATFORM = { macos: 'squirrel', windows: 'nsis', linux: 'appimage' } as const;

/** Where installed builds of the channel look for newer ones; null for builds that are never published. */
export function getDesktopTargetUpdateFeedUrl(request: {
  channel: DesktopBuildChannel;
  target: DesktopTarget;
  updateTrack?: string | null;
}): string | null {
  if (request.channel === 'dev') return null;
  const coordinate = createDesktopDistributionCoordinate(request);
  const origin =
    coordinate.channel === 'stable' ? DESKTOP_STABLE_UPDATE_ORIGIN : DESKTOP_PUBLIC_DOWNLOAD_ORIGIN;
  return `${origin}/${latestReleasePrefixOf(coordinate)}`;
}

/** The folder of one release, whose files never change. */
export function createDesktopImmutableReleasePrefix(release: {
  releaseTag: unknown;
  channel: unknown;
  target: unknown;
}): string {
  const { releaseTag, channel } = release;
  if (!isDesktopPublishedChannel(channel)) {
    throw new Error('Desktop immutable release prefix requires internal or stable channel.');
  }
  if (typeof releaseTag !== 'string' || !/^v[A-Za-z0-9][A-Za-z0-9._-]*$/.test(releaseTag)) {
    throw new Error('Desktop immutable release prefix requires a canonical release tag.');
  }
  const { platform, arch } = assertDesktopTarget(release.target);
  return `desktop/${channel}/${platform === 'macos' ? 'mac' : platform}/${releaseTag}/${arch}`;
}

/** The folder in which installed builds look. */
export function createDesktopLatestReleasePrefix(request: CoordinateRequest): string {
  return latestReleasePrefixOf(createDesktopDistributionCoordinate(request));
}

/** The list of all releases of one line. */
export function createDesktopReleaseCatalogKey(request: CoordinateRequest): string {
  const { channel, platform, arch, updateTrack } = createDesktopDistributionCoordinate(request);
  if (platform !== 'macos') return `desktop/${channel}/${platform}/${arch}/${updateTrack}/releases.json`;
  return channel === 'stable' ? 'desktop/catalog/releases.json' : `desktop/${channel}/catalog/releases.json`;
}

function createDesktopDistributionCoordinate(request: CoordinateRequest): DesktopDistributionCoordinate {
  const { channel } = request;
  if (!isDesktopPublishedChannel(channel)) {
    throw new Error('Desktop distribution coordinates require internal or stable channel.');
  }
  const { platform, arch } = assertDesktopTarget(request.target);
  const updateTrack = request.updateTrack ?? DESKTOP_UPDATE_TRACK_BY_PLATFORM[platform];
  if (!/^[a-z][a-z0-9-]*$/.test(updateTrack)) throw new Error(`Invalid Desktop update track: ${updateTrack}`);
  return Object.freeze({ channel, platform, arch, updateTrack });
}

function latestReleasePrefixOf(coordinate: DesktopDistributionCoordinate): string {
  const { channel, platform, arch, updateTrack } = coordinate;
  // One macOS build serves both architectures, under the path that installed applications know.
  return platform === 'macos'
    ? `desktop/${channel}/mac/latest`
    : `desktop/${channel}/${platform}/${arch}/${updateTrack}/latest`;
}
