import { existsSync } from 'node:fs';
import path from 'node:path';
import type { PlatformExtras, RuntimeFacts } from '#runtime/port.ts';
import { APP_IMAGE_RESOURCE_FILENAME, resolveDesktopAppIcon } from '#shared/desktop/app-icon-contract.ts';
import type { DesktopBuildChannel } from '#shared/desktop/release-identity.ts';

/** The picture for windows and dock; null when the file is missing. */
export function resolveRuntimeAppImage(options: {
  facts: Pick<RuntimeFacts, 'packaged' | 'folders'>;
  channel: DesktopBuildChannel;
}): string | null {
  const { packaged, folders } = options.facts;
  const image = packaged
    ? path.join(folders.resources, APP_IMAGE_RESOURCE_FILENAME)
    : path.join(folders.application, resolveDesktopAppIcon(options.channel).source);
  return existsSync(image) ? image : null;
}

/** A packaged application has its icon from the system; one that runs from its sources needs it set. */
export function setDevelopmentDockIcon(options: {
  facts: Pick<RuntimeFacts, 'packaged'>;
  extras: Pick<PlatformExtras, 'dockIcon'>;
  image: string | null;
}): void {
  if (options.facts.packaged || options.image === null) return;
  try {
    options.extras.dockIcon?.(options.image);
  } catch (error) {
    console.warn('Unable to set MarroVek development Dock icon:', error);
  }
}
