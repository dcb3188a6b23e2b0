import type {
  DatabaseInfo,
  DatabasePage,
  DatabasePageRequest,
} from '#shared/previews/databases/database-records.ts';

/** The operations that viewers get. They never get the whole data port. */
export interface EditorPreviewServices {
  readonly database?: DatabasePreviewPort;
  readonly documentProjection?: DocumentProjectionPort;
}

export interface DatabasePreviewPort {
  open(path: string, signal: AbortSignal): Promise<DatabasePreviewSession>;
}

/** Returned before it is ready, so that it can be closed at any time. `close` may be called again if it fails. */
export interface DatabasePreviewSession {
  readonly ready: Promise<DatabaseInfo>;
  readPage(request: DatabasePageRequest, signal: AbortSignal): Promise<DatabasePage>;
  close(): Promise<void>;
}

/** Serves a text as if it were the document, under an address that a sandboxed frame can load. */
export interface DocumentProjectionPort {
  create(
    path: string,
    content: string,
    signal: AbortSignal,
    options?: {
      /** Links and downloads work, and nothing runs. Otherwise scripts run, and links lead nowhere. */
      readonly interactive?: boolean;
    },
  ): Promise<DocumentProjectionLease>;
}

export interface DocumentProjectionLease {
  readonly url: string;
  close(): Promise<void>;
}

/** Stores an image beside the document that is to show it. */
export interface DocumentAssetImportPort {
  importImage(documentPath: string, file: File): Promise<{ readonly path: string }>;
}
