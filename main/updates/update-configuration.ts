/*
 * Decides where the application looks for updates, or why it does not look at all. An unpackaged
 * build consults two environment variables; a packaged one joins the address in its release
 * settings with the path that its channel's policy gives. The result holds either a feed or a
 * failure, and the other one is null.
 */
import type { Failure } from '#shared/coded-error.ts';
import {
  getDesktopBuildChannelPolicy,
  type DesktopBuildInfo,
} from '#shared/desktop/desktop-build-identity.ts';
import type { DesktopTarget } from '#shared/desktop/platform-contract.ts';
import type { ReleaseSettings } from '../launch/release-settings.ts';

export interface UpdateConfiguration {
  /** The folder in which the latest release of this channel and system is named; null where nobody publishes any. */
  readonly feedUrl: string | null;
  readonly disabled: Failure | null;
}

/** A release looks where its settings say. A build from sources has no updates, unless somebody tries a feed with it. */
export function resolveDesktopUpdateConfiguration(options: {
  readonly packaged: boolean;
  readonly buildInfo: Pick<DesktopBuildInfo, 'channel'>;
  readonly target: DesktopTarget;
  readonly settings: ReleaseSettings;
  readonly environment?: NodeJS.ProcessEnv;
}): UpdateConfiguration {
  const { packaged, buildInfo, target, settings, environment = process.env } = options;
  if (!packaged) {
    const feedUrl = findTriedFeed(environment);
    return { feedUrl, disabled: feedUrl === null ? DISABLED.development : null };
  }
  const { updateFeedUrl } = getDesktopBuildChannelPolicy(buildInfo.channel, target);
  if (updateFeedUrl === null) return { feedUrl: null, disabled: DISABLED.development };
  // An address without any key counts as unpublished, just like a missing address.
  if (settings.updateAddress === null || settings.updateKeys.length === 0) {
    return { feedUrl: null, disabled: DISABLED.unpublished };
  }
  // Of the policy's URL only the path is used, so the host comes from the settings: an address
  // ending in `/marrovek` and the path `/desktop/stable/linux/x64/appimage/latest` are simply
  // joined. The path brings its own leading slash.
  return { feedUrl: settings.updateAddress + new URL(updateFeedUrl).pathname, disabled: null };
}

const DISABLED = {
  development: {
    code: 'UPDATES_IN_DEVELOPMENT',
    message: 'Auto updates are disabled for Development builds.',
  },
  unpublished: {
    code: 'UPDATES_UNPUBLISHED',
    message: 'Auto updates are disabled: this release names no server for them.',
  },
} satisfies Record<string, Failure>;

function findTriedFeed(environment: NodeJS.ProcessEnv): string | null {
  // Case matters: `yes` is accepted, `TRUE` is not, and an unset variable counts as no.
  const isForced = /^(1|true|yes)$/.test(environment['MARROVEK_DESKTOP_FORCE_DEV_UPDATE_CONFIG'] ?? '');
  // Trimming comes first, because a blank after the last slash would hide that slash from the
  // pattern. What ends up empty becomes null below.
  const feed = environment['MARROVEK_DESKTOP_DEV_UPDATE_URL']?.trim().replace(/\/+$/, '');
  return isForced && feed ? feed : null;
}
