import { inquiry, request, subscription } from '../bridge-member.ts';
import type { ViewerPackContributionSnapshot } from '../documents/viewers/viewer-pack-records.ts';

/** Plug-ins that show documents. */
export const viewerPackBridge = {
  viewerPacks: {
    getSnapshot: inquiry<ViewerPackContributionSnapshot>('viewer-pack:get-snapshot'),
    installLocal: inquiry('viewer-pack:install-local'),
    disable: request('viewer-pack:disable'),
    uninstall: request('viewer-pack:uninstall'),
    activate: request('viewer-pack:activate'),
    setBounds: request('viewer-pack:set-bounds'),
    destroySession: request('viewer-pack:destroy-session'),
    onSessionState: subscription('viewer-pack:session-state'),
  },
};
