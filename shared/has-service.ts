import type { DesktopBridge } from './desktop-bridge.ts';
import type { ServiceMembers, ServiceName } from './service-families.ts';

/** The bridge in a build that has these services. */
export type DesktopWith<Name extends ServiceName> = DesktopBridge & ServiceMembers<Name>;

/** Whether the main process has these services. The members of one that it lacks do not exist. */
export function hasService<Name extends ServiceName>(
  desktop: DesktopBridge,
  ...names: readonly Name[]
): desktop is DesktopWith<Name> {
  return names.every((name) => desktop.services.includes(name));
}
