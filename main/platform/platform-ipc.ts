import type { DesktopPlatformHost } from './platform-host.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';

export function registerPlatformIpcHandlers(
  ipc: TrustedIpcMain,
  { getCapabilities }: Pick<DesktopPlatformHost, 'getCapabilities'>,
): void {
  ipc.handle('platform:get-capabilities', () => ({ ...getCapabilities() }));
}
