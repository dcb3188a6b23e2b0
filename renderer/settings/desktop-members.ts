import type { DesktopBridge } from '#shared/desktop-bridge.ts';

/** The bridge when the service behind these optional members exists. */
export type DesktopWith<Name extends keyof DesktopBridge> = DesktopBridge &
  Required<Pick<DesktopBridge, Name>>;

export function hasMembers<Name extends keyof DesktopBridge>(
  desktop: DesktopBridge,
  ...names: readonly Name[]
): desktop is DesktopWith<Name> {
  return names.every((name) => desktop[name] !== undefined);
}
