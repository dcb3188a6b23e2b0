import type {
  DatabaseInfo,
  DatabasePage,
  DatabasePageRequest,
} from '#shared/database-preview/database-records.ts';

/** What viewers may ask of the host. They get exactly these operations, never the whole data port. */
export interface EditorPreviewServices {
  readonly database?: DatabasePreviewPort;
  readonly documentProjection?: DocumentProjectionPort;
}

interface DatabasePreviewPort {
  open(path: string, signal: AbortSignal): Promise<DatabasePreviewSession>;
}

/** Given out before it is ready, so that it can always be closed; closing may be repeated until it succeeds. */
interface DatabasePreviewSession {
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
    options?: { readonly interactive?: boolean },
  ): Promise<DocumentProjectionLease>;
}

interface DocumentProjectionLease {
  readonly url: string;
  close(): Promise<void>;
}

/** Stores an image beside the document that is to show it. */
export interface DocumentAssetImportPort {
  importImage(documentPath: string, file: File): Promise<{ readonly path: string }>;
}
