import { inquiry, message, request, type MembersOf } from '../bridge-member.ts';

export interface ViewerDocumentMeta {
  readonly id: string;
  readonly name: string;
  readonly mimeType: string | null;
  readonly sizeBytes: number;
  readonly revision: string | null;
}

export interface ViewerResourceHandleMeta {
  readonly handle: string;
  readonly sizeBytes: number;
  readonly supportsRange: true;
  /** The version of the document that it reads; no other one can be read with it. */
  readonly revision: string | null;
}

export interface ViewerResourceRangeRequest {
  readonly handle: string;
  readonly offset: number;
  readonly length: number;
}

export interface ViewerHostUiState {
  readonly status: 'loading' | 'ready' | 'error';
  readonly message?: string;
  readonly progress?: number;
}

export interface ViewerThemeSnapshot {
  readonly mode: 'light' | 'dark';
  readonly tokens: Readonly<Record<string, string>>;
}

export const viewerHostBridge = {
  document: { getMeta: inquiry<ViewerDocumentMeta>('viewer-pack:document-get-meta') },
  /** Reads the document that the view shows, and no other file. */
  resource: {
    open: inquiry<ViewerResourceHandleMeta>('viewer-pack:resource-open'),
    readRange: request<ViewerResourceRangeRequest, Uint8Array>('viewer-pack:resource-read-range'),
    /** An address from which the page can load the document. */
    createRangeUrl: request<string, string, { handle: string }>(
      'viewer-pack:resource-create-range-url',
      (handle) => ({ handle }),
    ),
    close: request<string, unknown, { handle: string }>('viewer-pack:resource-close', (handle) => ({
      handle,
    })),
  },
  ui: {
    setState: message<ViewerHostUiState>('viewer-pack:ui-set-state'),
    getTheme: inquiry<ViewerThemeSnapshot>('viewer-pack:ui-get-theme'),
  },
};

/** `marrovekViewer`: all that the page of a viewer pack has of the application. Packs are written for its version. */
export interface ViewerHostApiV1 extends MembersOf<typeof viewerHostBridge> {
  readonly version: 1;
}
