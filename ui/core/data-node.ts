import type { ReadOnlyReason } from '#shared/files/workspace-file-records.ts';
import type { FileSemanticKind } from './file-formats.ts';
import type { ResourceUri } from './resource-uri.ts';

export type DataNodeKind = FileSemanticKind;
/** What an editor or viewer can show. */
export type DocumentDataNodeKind = Exclude<DataNodeKind, 'folder'>;
export type DataNodeStatus = 'clean' | 'modified' | 'created' | 'deleted' | 'moved';
export type DataSourceKind = 'local' | 'cloud' | 'github' | 'notion' | 'google_drive' | 'connector';

/** An entry of a host's tree. `size` and `modified` are texts for display; the page never reads them as numbers. */
export interface DataNode {
  /** Unique within the tree. */
  readonly id: string;
  readonly name: string;
  /** A data resource path: relative to the only folder, or a `ResourceUri` where several folders share the tree. */
  readonly path: string;
  readonly type: DataNodeKind;
  readonly mimeType?: string | null;
  readonly size?: string | null;
  readonly modified?: string | null;
  readonly status?: DataNodeStatus;
  /** The first lines of a small text file. */
  readonly preview?: string | null;
  /** The beginning of a small text file; never the base of an edit. */
  readonly content?: string | null;
  readonly hasChildren?: boolean;
  /** Null or absent until they are loaded; an empty folder has an empty list. */
  readonly children?: readonly DataNode[] | null;
  /** The last of a listing that leaves out the rest of a very large folder. */
  readonly moreFollow?: boolean;
  readonly source?: DataSourceKind;
  readonly resourceUri?: ResourceUri;
  readonly workspaceFolderId?: string;
  /** The row that stands for an attached folder itself. */
  readonly workspaceFolderRoot?: boolean;
}

export interface DocumentDataNode extends DataNode {
  readonly type: DocumentDataNodeKind;
}

export function isDocumentDataNode(node: DataNode | null | undefined): node is DocumentDataNode {
  return node !== null && node !== undefined && node.type !== 'folder';
}

export interface ReadOnlyText {
  readonly text: string;
  readonly reason: ReadOnlyReason;
}

/** A document as it was read. */
export interface FileContent {
  readonly path: string;
  readonly name: string;
  readonly type: DocumentDataNodeKind;
  /** Null or absent when the document holds no text that can be edited. */
  readonly content?: string | null;
  /** What can be read of it all the same. */
  readonly readOnlyText?: ReadOnlyText | undefined;
  readonly mimeType?: string | null;
  readonly size?: string | null;
  readonly url?: string | null;
  /** Identifies the bytes that were read; the next save sends it along. A port that wraps another must keep it. */
  readonly version: string | null;
}
