import type { ReactNode } from 'react';
import type { PresetViewerResourcePolicy } from '#shared/viewers/preset-viewer-manifest.ts';
import type { AppPreviewController } from '../core/app-preview.ts';
import type { DocumentDataNodeKind } from '../core/data-node.ts';
import type { DataPort, OfficeDocumentConverter } from '../core/data-port.ts';
import type { FileFormat } from '../core/file-formats.ts';
import type { DocumentNavigationPort } from '../document-navigation/document-navigation.ts';
import type { DocumentSourceKind } from './document-source-kind.ts';
import type {
  MarkdownDialectId,
  MarkdownHtmlTrustMode,
  MarkdownWorkspaceEnvironment,
} from './markdown-workspace.ts';

/** The document that a viewer is asked to show. */
export interface EditorDocument {
  readonly path: string;
  readonly name: string;
  readonly type: DocumentDataNodeKind;
  /** The whole text as storage has it; anything else can't be edited. */
  readonly content?: string | null | undefined;
  readonly mimeType?: string | null | undefined;
  /** An address from which the page can load the file. */
  readonly url?: string | null | undefined;
  /** Names the bytes that `content` was read from. */
  readonly version?: string | null | undefined;
  readonly markdownDialect?: MarkdownDialectId | null | undefined;
  readonly sourceKind?: DocumentSourceKind | undefined;
}

/** What decides who shows a document. */
export interface EditorViewerMatch {
  readonly document: EditorDocument;
  readonly format: FileFormat;
  /** The one of the format's extensions that the document has, without a dot. */
  readonly resolvedExtension: string | null;
}

export interface EditorInteractionPreferences {
  readonly showSaveStatus: boolean;
  readonly markdownBlockDragEnabled: boolean;
  readonly markdownHeadingOutlineEnabled?: boolean;
}

export const DEFAULT_EDITOR_INTERACTION_PREFERENCES: EditorInteractionPreferences = Object.freeze({
  showSaveStatus: false,
  markdownBlockDragEnabled: false,
  markdownHeadingOutlineEnabled: false,
});

/** What a context map may read of its folder. */
interface ContextMapWorkspaceEnvironment extends Pick<DataPort, 'listChildren' | 'readFile'> {
  readonly revision: number;
}

/** Leads into another program's editor. */
interface OfficeEditorAction {
  readonly id: string;
  readonly label: string;
  readonly activate: () => void | Promise<void>;
}

/** What the host offers to every viewer, whatever the document. What it cannot do is absent. */
export interface ViewerEnvironment {
  readonly editorInteractionPreferences?: EditorInteractionPreferences | undefined;
  /** "safe" unless given. */
  readonly htmlTrustMode?: MarkdownHtmlTrustMode | undefined;
  readonly workspaceId?: string | undefined;
  readonly workspaceRoot?: string | null | undefined;
  readonly markdownEnvironment?: MarkdownWorkspaceEnvironment | null | undefined;
  /** Follows links that a viewer finds in its document. */
  readonly documentNavigation?: DocumentNavigationPort | undefined;
  readonly contextMapEnvironment?: ContextMapWorkspaceEnvironment | null | undefined;
  readonly appPreview?: AppPreviewController | null | undefined;
  readonly openExternalFile?: ((path: string) => Promise<void>) | undefined;
  readonly convertOfficeDocumentToDocx?: OfficeDocumentConverter | undefined;
  readonly resolveOfficeEditorActions?:
    | ((document: EditorDocument) => readonly OfficeEditorAction[])
    | undefined;
}

/** Everything that a viewer gets. */
export interface PresetViewerRenderContext extends EditorViewerMatch {
  readonly content: string;
  readonly resourcePolicy: PresetViewerResourcePolicy;
  readonly fileUrl: string | null;
  readonly fileUrlLoading: boolean;
  readonly fileUrlError: string | null;
  readonly loading: boolean;
  readonly error: string | null;
  /** Grows with everything that is read anew; what a viewer has opened on its own is then opened again. */
  readonly inputGeneration: number;
  readonly canEdit: boolean;
  /** The viewer offers no view of the source. */
  readonly hideSourceView: boolean;
  readonly environment: ViewerEnvironment;
}

export type PresetViewerComponent = (context: PresetViewerRenderContext) => ReactNode;
