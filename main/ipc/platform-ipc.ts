/*
 * Answers a page's request for the platform's capabilities with a new shallow copy on each call.
 */
import type { DesktopPlatformHost } from '../platform/platform-host.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';

export function registerPlatformIpcHandlers(
  ipc: TrustedIpcMain,
  { capabilities }: Pick<DesktopPlatformHost, 'capabilities'>,
): void {
  ipc.handle('platform:get-capabilities', () => ({ ...capabilities }));
}
