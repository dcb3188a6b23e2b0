import type { EditorView } from '@codemirror/view';
import { getTextViewDocumentRevision } from '../../../documents/models/text-view-document-model.ts';
import { markdownDocumentPathFacet } from './host-context.ts';

export type CapabilityPurpose =
  | 'asset-read'
  | 'link-open'
  | 'async-render'
  | 'transaction-commit'
  | 'web-embed';

/** Who asks for something that a document may not do by itself. */
export interface CapabilityPrincipal<Purpose extends CapabilityPurpose = CapabilityPurpose> {
  readonly editorViewId: string;
  readonly workspaceId: string;
  readonly documentPath: string;
  /** When it was asked. Later edits take nothing back. */
  readonly documentRevision: string;
  readonly purpose: Purpose;
}

const viewIds = new WeakMap<EditorView, string>();
let viewCount = 0;

export function createPrincipalFromView<Purpose extends CapabilityPurpose>(
  view: EditorView,
  purpose: Purpose,
): CapabilityPrincipal<Purpose> {
  const editorViewId = viewIds.get(view) ?? `md-view:${(viewCount += 1)}`;
  viewIds.set(view, editorViewId);
  const documentPath = view.state.facet(markdownDocumentPathFacet);
  return Object.freeze({
    editorViewId,
    workspaceId: workspaceIdForDocument(documentPath),
    documentPath,
    documentRevision: getTextViewDocumentRevision(view.state.doc),
    purpose,
  });
}

/** Each document stands for itself: what one may do says nothing about its neighbours. */
function workspaceIdForDocument(documentPath: string): string {
  const path = documentPath.trim();
  return path === '' ? 'workspace:anonymous' : `doc:${path}`;
}
