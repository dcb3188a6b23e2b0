import type { DesktopArtifactDescriptor } from '../desktop/artifact-contract.ts';
import type { DesktopBuildChannel } from '../desktop/release-identity.ts';

/** A release as its maker tells of it. */
export interface PublishedRelease {
  readonly channel: DesktopBuildChannel;
  readonly version: string;
  readonly tag: string;
  readonly name: string;
  readonly builtAt: string;
  /** The archive. It lies in the folder of the release. */
  readonly artifact: DesktopArtifactDescriptor;
}

/** What installed builds read first, in the folder of the latest release. */
export const LATEST_RELEASE_FILE = 'latest.json';

/** A server that others control can withhold a release, but make up none. */
export interface SignedRelease {
  /** A `PublishedRelease` as JSON: the very text that is signed. */
  readonly release: string;
  /** Ed25519, in Base64. */
  readonly signature: string;
}
