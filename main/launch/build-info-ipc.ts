/*
 * Answers `build-info:get` with the same build info object that was given at registration.
 */
import type { DesktopBuildInfo } from '#shared/desktop/desktop-build-identity.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';

export function registerBuildInfoIpcHandlers(ipc: TrustedIpcMain, buildInfo: DesktopBuildInfo): void {
  ipc.handle('build-info:get', () => buildInfo);
}
