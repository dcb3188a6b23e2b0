import type { ReactNode } from 'react';
import type { DocumentDataNode, FileContent } from '../../core/data-node.ts';
import type { DocumentSourceKind } from '../../viewers/document-source-kind.ts';
import type { MarkdownDialectId } from '../../viewers/markdown-workspace.ts';
import { EditorDocumentHost, type EditorDocumentHostProps } from './editor-document-host.tsx';

export interface DataNodeEditorHostProps extends Omit<EditorDocumentHostProps, 'document'> {
  readonly node: DocumentDataNode;
  /** As it was read; null until then. */
  readonly fileContent: FileContent | null;
  readonly fileUrl: string | null;
  readonly markdownDialect?: MarkdownDialectId | null | undefined;
  /** "local" unless given. */
  readonly documentSourceKind?: DocumentSourceKind | undefined;
  /** Waits for the text itself, in place of showing the excerpt from the folder's list. */
  readonly deferFallbackContent?: boolean;
}

/** Shows an entry of a tree as the document that it is. */
export function DataNodeEditorHost({
  node,
  fileContent,
  fileUrl,
  markdownDialect = null,
  documentSourceKind = 'local',
  deferFallbackContent = false,
  ...host
}: DataNodeEditorHostProps): ReactNode {
  return (
    <EditorDocumentHost
      {...host}
      document={{
        path: node.path,
        name: node.name,
        type: fileContent?.type ?? node.type,
        content: fileContent?.content,
        readOnlyText: fileContent?.readOnlyText,
        preview: fileContent || deferFallbackContent ? null : (node.content ?? node.preview),
        mimeType: fileContent?.mimeType ?? node.mimeType,
        url: fileContent?.url ?? fileUrl,
        version: fileContent?.version,
        markdownDialect,
        sourceKind: documentSourceKind,
      }}
    />
  );
}
