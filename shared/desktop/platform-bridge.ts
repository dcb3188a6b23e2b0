import { inquiry, request } from '../bridge-member.ts';
import type { DesktopBuildInfo } from './desktop-build-identity.ts';
import type { PlatformCapabilities } from './platform-capabilities.ts';

/** The application and the system that it runs on. */
export const platformBridge = {
  getBuildInfo: inquiry<DesktopBuildInfo>('build-info:get'),
  getPlatformCapabilities: inquiry<PlatformCapabilities>('platform:get-capabilities'),
  openExternalUrl: request<string, { readonly ok: true }>('system:open-external-url'),
};
