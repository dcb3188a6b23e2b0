import type { Failure } from '#shared/coded-error.ts';
import type { AppPreviewController } from './app-preview.ts';
import type { DataNode, FileContent } from './data-node.ts';
import type { DocumentPersistencePort } from './document-persistence.ts';
import type { DocumentAssetImportPort, EditorPreviewServices } from './preview-services.ts';

/**
 * The storage behind a workspace view. Paths are data resource paths, and a folder of null is the top level. What a
 * host cannot do is absent: look before each use, and hide the feature. Operations report failure by throwing.
 */
export interface DataPort {
  readonly previewServices?: EditorPreviewServices;
  readonly editorAssets?: DocumentAssetImportPort;
  readonly appPreview?: AppPreviewController;
  /** For document sessions only; without it every document is read-only. */
  readonly documentPersistence?: DocumentPersistencePort;

  /** Of a very large folder these are the first, unless `most` asks for more; the last of them says so. */
  listChildren(folderPath: string | null, most?: number): Promise<readonly DataNode[]>;
  /**
   * For whoever goes through a whole project: the first of these folders, as many as it takes for `most` entries. Their
   * entries have a name and a type, and are in no order.
   */
  listFolders?(folderPaths: readonly string[], most: number): Promise<readonly DataFolderOutline[]>;
  /** The same for texts: as many of the first as one answer has room for. Null for what can't be read as a text. */
  readTexts?(paths: readonly string[]): Promise<readonly (string | null)[]>;
  /** Null when there is certainly no such entry; a failure says that the host could not tell. */
  resolveNode?(path: string): Promise<DataNode | null>;
  readFile?(path: string, options?: DataReadOptions): Promise<FileContent>;
  /** An address from which the page can load the bytes until it is revoked. */
  getFileUrl?(path: string, options?: DataFileUrlOptions): string | Promise<string>;
  revokeFileUrl?(url: string): void | Promise<void>;
  openExternalFile?(path: string): Promise<void>;
  revealInFileManager?(path: string): Promise<void>;
  convertOfficeDocumentToDocx?: OfficeDocumentConverter;

  createFolder?(path: string): Promise<void>;
  createFile?(path: string, content?: string): Promise<void>;
  instantiateTemplate?(request: DataTemplateInstantiationRequest): Promise<DataTemplateInstantiationResult>;
  /** Takes the very files that the user chose or dropped: the host finds their place on the machine through them. */
  importFiles?(
    files: readonly File[],
    targetFolderPath: string | null,
    options?: { readonly preferredName?: string },
  ): Promise<DataImportResult>;
  renameNode?(path: string, nextName: string): Promise<void>;
  deleteNode?(path: string): Promise<void>;
  /** `to` is the whole new path of the entry. */
  moveNode?(from: string, to: string): Promise<void>;
  /** The host chooses a free name. */
  copyNode?(
    fromPath: string,
    targetFolderPath: string | null,
    options?: DataCopyOptions,
  ): Promise<DataCopyResult>;
}

/** What a folder holds. */
export interface DataFolderOutline {
  readonly entries: readonly DataNode[];
  /** These are the first of more. */
  readonly moreFollow: boolean;
  /** Why it can't be read. */
  readonly failure?: Failure;
}

/** What a host allows. A feature that changes the tree needs both its flag here and its operation in the port. */
export interface DataCapabilities {
  readonly create?: boolean;
  readonly rename?: boolean;
  readonly delete?: boolean;
  readonly move?: boolean;
  readonly copy?: boolean;
  readonly write?: boolean;
  readonly history?: boolean;
  readonly accessPoints?: boolean;
  readonly cloudSync?: boolean;
  readonly localGit?: boolean;
  readonly connectors?: boolean;
}

export const defaultDataCapabilities: Required<DataCapabilities> = Object.freeze({
  create: false,
  rename: false,
  delete: false,
  move: false,
  copy: false,
  write: false,
  history: false,
  accessPoints: false,
  cloudSync: false,
  localGit: false,
  connectors: false,
});

export interface DataReadOptions {
  readonly signal?: AbortSignal;
}

export type DataFileUrlPurpose = 'file-preview' | 'markdown-asset';

export interface DataFileUrlOptions {
  /** "file-preview" unless given. */
  readonly purpose?: DataFileUrlPurpose;
  /** Serves exactly this version, for viewers that also hold its text. */
  readonly expectedVersion?: string;
}

export interface DataImportResult {
  /** In the order of the given files. */
  readonly paths: readonly string[];
}

export interface DataCopyOptions {
  readonly preferredName?: string;
  /** Names the copy as a duplicate even where its own name is free. */
  readonly forceDuplicateName?: boolean;
}

export interface DataCopyResult {
  readonly path: string;
}

export interface DataTemplateInstantiationRequest {
  readonly templateId: 'slides.default';
  readonly parentPath: string | null;
  readonly name: string;
}

export interface DataTemplateInstantiationResult {
  readonly rootPath: string;
  /** The file to open afterwards. */
  readonly openPath: string;
  readonly createdPaths: readonly string[];
  readonly template: { readonly id: 'slides.default'; readonly version: number };
}

/** Turns an older word-processing file into a DOCX package. */
export type OfficeDocumentConverter = (
  path: string,
  options?: OfficeDocumentConversionOptions,
) => Promise<OfficeDocumentConversionResult>;

export interface OfficeDocumentConversionOptions {
  readonly signal?: AbortSignal;
}

export interface OfficeDocumentConversionResult {
  readonly arrayBuffer: ArrayBuffer;
  readonly warnings?: readonly string[];
}
