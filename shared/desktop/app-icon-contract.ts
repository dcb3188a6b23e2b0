import { isDesktopBuildChannel, type DesktopBuildChannel } from './release-identity.ts';

/** The image that a packaged application carries among its resources. */
export const APP_IMAGE_RESOURCE_FILENAME = 'marro-app-image.png';
const MACOS_APP_ICON_FILENAME = 'icon.icns';

/** The channel's image and the icon made from it for macOS, both relative to the project's folder. */
export function resolveDesktopAppIcon(channel: DesktopBuildChannel): { source: string; macos: string } {
  if (!isDesktopBuildChannel(channel)) throw new Error(`Unsupported app icon channel: ${String(channel)}`);
  const image = channel === 'dev' ? 'marro-app-image-dev.png' : APP_IMAGE_RESOURCE_FILENAME;
  return {
    source: `assets/brand/marro/${image}`,
    macos: `generated/app-icons/${channel}/${MACOS_APP_ICON_FILENAME}`,
  };
}
