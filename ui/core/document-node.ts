import type { DocumentDataNode } from './data-node.ts';
import { getFileSemanticKind } from './file-formats.ts';

/** For a document of which only the path and the name are known. */
export function createDocumentNode(path: string, name: string): DocumentDataNode {
  const type = getFileSemanticKind(name);
  return { id: path, path, name, type: type === 'folder' ? 'file' : type };
}
