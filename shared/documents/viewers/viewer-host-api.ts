/** `marrovekViewer`: all that the page of a viewer pack has of the application. Packs are written for its version. */
export interface ViewerHostApiV1 {
  readonly version: ViewerHostApiVersion;
  readonly document: { getMeta(): Promise<ViewerDocumentMeta> };
  readonly resource: ViewerResourceApiV1;
  readonly ui: {
    setState(state: ViewerHostUiState): void;
    getTheme(): Promise<ViewerThemeSnapshot>;
  };
}

type ViewerHostApiVersion = 1;

interface ViewerDocumentMeta {
  readonly id: string;
  readonly name: string;
  readonly mimeType: string | null;
  readonly sizeBytes: number;
  readonly revision: string | null;
}

/** Reads the document that the view shows, and no other file. */
interface ViewerResourceApiV1 {
  open(): Promise<ViewerResourceHandleMeta>;
  readRange(range: ViewerResourceRangeRequest): Promise<ViewerResourceChunk>;
  /** An address from which the page can load the document. */
  createRangeUrl(handle: string): Promise<string>;
  close(handle: string): Promise<unknown>;
}

interface ViewerResourceHandleMeta {
  readonly handle: string;
  readonly sizeBytes: number;
  readonly supportsRange: true;
}

interface ViewerResourceRangeRequest {
  readonly handle: string;
  readonly offset: number;
  readonly length: number;
}

type ViewerResourceChunk = Uint8Array;

interface ViewerHostUiState {
  readonly status: ViewerStatus;
  readonly message?: string;
  readonly progress?: number;
}

type ViewerStatus = 'loading' | 'ready' | 'error';

interface ViewerThemeSnapshot {
  readonly mode: ViewerThemeMode;
  readonly tokens: Readonly<Record<string, string>>;
}

type ViewerThemeMode = 'light' | 'dark';

export const VIEWER_HOST_IPC_CHANNELS = Object.freeze({
  documentGetMeta: 'viewer-pack:document-get-meta',
  resourceOpen: 'viewer-pack:resource-open',
  resourceReadRange: 'viewer-pack:resource-read-range',
  resourceCreateRangeUrl: 'viewer-pack:resource-create-range-url',
  resourceClose: 'viewer-pack:resource-close',
  uiSetState: 'viewer-pack:ui-set-state',
  uiGetTheme: 'viewer-pack:ui-get-theme',
});

/** @public for whoever answers the pages of packs */
export type ViewerHostIpcChannel = (typeof VIEWER_HOST_IPC_CHANNELS)[keyof typeof VIEWER_HOST_IPC_CHANNELS];
