/*
 * Viewer packs: plug-ins that show documents which no built-in viewer can. The main process keeps them and tells the
 * pages of them.
 */

export const VIEWER_PACK_API_VERSION = 1;
export const VIEWER_PACK_SCHEMA_VERSION = 1;

/** What a pack says of itself. */
export interface ViewerPackManifest {
  readonly schemaVersion: typeof VIEWER_PACK_SCHEMA_VERSION;
  readonly id: string;
  readonly publisher: string;
  readonly version: string;
  /** The versions of the application and of the API for packs that it works with. */
  readonly engines: { readonly marrovek: string; readonly viewerApi: string };
  readonly activationEvents: readonly string[];
  readonly viewer: ViewerPackViewerContribution;
  readonly formats: readonly ViewerPackFormatContribution[];
  readonly permissions: ViewerPackManifestPermissions;
}

interface ViewerPackViewerContribution {
  /** The page of the pack that is loaded. */
  readonly entry: string;
  readonly source: 'range-resource' | 'resource' | 'none';
  readonly sources: readonly 'local'[];
  readonly runtime: readonly ('worker' | 'webgl' | 'webgpu' | 'wasm')[];
}

export interface ViewerPackFormatContribution {
  readonly id: string;
  readonly label: string;
  /** In any letter case, with or without the dot. */
  readonly extensions: readonly string[];
  readonly mimeTypes: readonly string[];
  readonly category: string;
  readonly defaultViewer: string;
  readonly editable: false;
}

interface ViewerPackManifestPermissions {
  readonly currentDocument: readonly ViewerPackPermissionCurrentDocument[];
  readonly relatedFiles: 'none';
  readonly network: readonly string[];
}

type ViewerPackPermissionCurrentDocument = 'metadata' | 'readRange';

/** An installed pack. */
export interface ViewerPackContribution {
  /** Lower-case letters, digits, dots and hyphens. */
  readonly pluginId: string;
  readonly publisher: string;
  readonly version: string;
  readonly label: string;
  readonly enabled: boolean;
  readonly contentHash: string;
  readonly viewer: ViewerPackViewerContribution;
  readonly formats: readonly ViewerPackFormatContribution[];
  readonly permissions: ViewerPackManifestPermissions;
  readonly installedAt: string;
}

/** All installed packs; every change publishes another snapshot. */
export interface ViewerPackContributionSnapshot {
  /** Grows with every change. */
  readonly sequence: number;
  readonly generatedAt: string;
  readonly contributions: readonly ViewerPackContribution[];
  /** They lie on this machine, but nothing can be shown with them. */
  readonly unusable: readonly UnusableViewerPack[];
}

export interface UnusableViewerPack {
  readonly pluginId: string;
  readonly publisher: string;
  readonly version: string;
  /** Made for another version of the application; signed by somebody who is no longer trusted; changed on the disk. */
  readonly reason: 'incompatible' | 'revoked' | 'damaged';
}

/** Before the main process has told of any. */
export const EMPTY_VIEWER_PACK_SNAPSHOT: ViewerPackContributionSnapshot = Object.freeze({
  sequence: 0,
  generatedAt: '1970-01-01T00:00:00.000Z',
  contributions: Object.freeze([]),
  unusable: Object.freeze([]),
});

export type ViewerPackDescriptor = Pick<
  ViewerPackContribution,
  'pluginId' | 'publisher' | 'version' | 'label' | 'contentHash'
>;

/** A pack that could be installed. */
export interface ViewerPackCatalogRecommendation {
  readonly id: string;
  readonly publisher: string;
  readonly version: string;
  readonly label: string;
  readonly sizeBytes: number;
  readonly permissionsSummary: {
    readonly network: boolean;
    readonly relatedFiles: 'none' | 'same-directory';
  };
}

/** A view of a pack that shows a document. */
export interface ViewerPackSessionDescriptor {
  readonly sessionId: string;
  readonly pluginId: string;
  readonly version: string;
  readonly contentHash: string;
  readonly documentPath: string;
  /** The page of the window that the view lies in. */
  readonly ownerWebContentsId: number;
  readonly instanceId: string;
}
