import { inquiry, message, request, subscription } from '../bridge-member.ts';
import type { ViewerHostUiState } from './viewer-host-api.ts';
import type { ViewerPackContributionSnapshot } from './viewer-pack-records.ts';
import type { ViewPlace } from '../windows/view-place.ts';

interface ViewerPackActivation {
  /** Chosen by the page, which can place, end and hear the view from then on. */
  readonly sessionId: string;
  readonly pluginId: string;
  /** The folder that the document belongs to, and its place in there. */
  readonly rootPath: string;
  readonly relativePath: string;
  readonly bounds: ViewPlace;
}

/** As the pack tells it. Where the view has ended by itself, the code names the reason. */
export interface ViewerPackSessionState extends ViewerHostUiState {
  readonly code?: string;
}

export interface InstalledViewerPack {
  readonly pluginId: string;
  readonly version: string;
  /** The version that was there until now, which may be a newer one. */
  readonly previous: string | null;
}

/** Plug-ins that show documents. */
export const viewerPackBridge = {
  viewerPacks: {
    getSnapshot: inquiry<ViewerPackContributionSnapshot>('viewer-pack:get-snapshot'),
    /** Lets the user pick a pack and its signature. */
    installLocal: inquiry<{ readonly canceled: true } | ({ readonly canceled: false } & InstalledViewerPack)>(
      'viewer-pack:install-local',
    ),
    /** A pack that is off stays on the disk; installing it again switches it on. */
    disable: request<{ pluginId: string }, { readonly ok: boolean; readonly reason?: 'not-enabled' }>(
      'viewer-pack:disable',
    ),
    /** Asks the user first. */
    uninstall: request<{ pluginId: string }, { readonly ok: boolean; readonly canceled?: boolean }>(
      'viewer-pack:uninstall',
    ),
    activate: request<ViewerPackActivation, void>('viewer-pack:activate'),
    setBounds: message<{ sessionId: string; bounds: ViewPlace }>('viewer-pack:set-bounds'),
    /** The document may have changed; if it has, the view begins anew. */
    reloadSession: message<{ sessionId: string }>('viewer-pack:reload-session'),
    destroySession: message<{ sessionId: string }>('viewer-pack:destroy-session'),
    /** "error" comes before each end that the page has not asked for. */
    onSessionState: subscription<{ readonly sessionId: string; readonly state: ViewerPackSessionState }>(
      'viewer-pack:session-state',
    ),
    /** Somebody works in the view. */
    onSessionPressed: subscription<{ readonly sessionId: string }>('viewer-pack:session-pressed'),
    /** Tells every window, also when another one has changed the packs. */
    onSnapshotChanged: subscription<ViewerPackContributionSnapshot>('viewer-pack:snapshot-changed'),
  },
};
