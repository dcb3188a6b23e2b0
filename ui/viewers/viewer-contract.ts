import type { ComponentType, ReactNode } from 'react';
import type { Failure } from '#shared/coded-error.ts';
import type { AiEditFile } from '#shared/edit-review/ai-edit-records.ts';
import type { PresetViewerDefinition } from '#shared/documents/viewers/parse-preset-viewer-manifest.ts';
import type { PresetViewerResourcePolicy } from '#shared/documents/viewers/preset-viewer-contract.ts';
import type { DocumentDataNodeKind, ReadOnlyText } from '../core/data-node.ts';
import type { FileFormat } from '../core/file-formats.ts';
import type { FilesVisibilitySettings } from '../core/files-visibility.ts';
import type { DocumentNavigationPort } from '../documents/links/document-navigation.ts';
import type { FileIconThemeId } from '../kit/file-icons/file-icon-model.ts';
import type { DocumentSourceKind } from './document-source-kind.ts';
import type { LazyViewer } from './lazy-viewer.ts';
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
  /** The text of a file that can only be read here. */
  readonly readOnlyText?: ReadOnlyText | undefined;
  /** What the list of the folder tells of the text; it may be cut. */
  readonly preview?: string | null | undefined;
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

/** Leads into another program's editor. */
export interface OfficeEditorAction {
  readonly id: string;
  readonly label: string;
  readonly activate: () => void | Promise<void>;
}

export type OfficeEditorActionResolver = (document: EditorDocument) => readonly OfficeEditorAction[];

/** What lies around a document: its folder and the documents that it may link to. */
export interface ViewerSurroundings {
  readonly workspaceId?: string | undefined;
  readonly workspaceRoot?: string | null | undefined;
  readonly markdownEnvironment?: MarkdownWorkspaceEnvironment | null | undefined;
}

interface ViewerHostServices {
  /** Follows links that a viewer finds in its document. */
  readonly documentNavigation?: DocumentNavigationPort | null | undefined;
  readonly openExternalFile?: ((path: string) => Promise<void>) | undefined;
  /** Which entries of a folder the user wants to see; all of them unless given. */
  readonly filesVisibility?: FilesVisibilitySettings | undefined;
}

/** What the host offers to every viewer, whatever the document. */
export interface ViewerEnvironment extends ViewerHostServices {
  readonly fileIconTheme?: FileIconThemeId | undefined;
  readonly editorInteractionPreferences?: EditorInteractionPreferences | undefined;
  /** "safe" unless given. */
  readonly htmlTrustMode?: MarkdownHtmlTrustMode | undefined;
  readonly resolveOfficeEditorActions?: OfficeEditorActionResolver | null | undefined;
}

/** Everything that a viewer gets. What it needs besides, it asks for: `useViewerServices`. */
export interface PresetViewerRenderContext extends EditorViewerMatch, ViewerHostServices, ViewerSurroundings {
  /** The document's text, or failing that what is known of it; empty without either. */
  readonly content: string;
  readonly resourcePolicy: PresetViewerResourcePolicy;
  /** What an agent has changed in the document, while the user looks through it. */
  readonly aiEditFile?: AiEditFile | null | undefined;
  readonly fileUrl?: string | null | undefined;
  readonly fileUrlLoading: boolean;
  readonly fileUrlError?: Failure | null | undefined;
  readonly loading: boolean;
  readonly error?: Failure | null | undefined;
  readonly canEdit: boolean;
  /** The viewer offers no view of the source. */
  readonly hideSourceView: boolean;
  readonly fileIconTheme: FileIconThemeId;
  readonly editorInteractionPreferences: EditorInteractionPreferences;
  readonly htmlTrustMode: MarkdownHtmlTrustMode;
  readonly officeEditorActions?: readonly OfficeEditorAction[] | undefined;
}

/** What a pane has to know of the viewer in it. */
export interface EditorProviderPolicy {
  /** Follows from what the viewer can do. */
  readonly profile: 'editable-document' | 'readonly-preview';
  /** The pane offers the document's source beside this view. */
  readonly sourceToggle: boolean;
  /** The viewer also shows what lies beside the document, such as the pictures of a web page. */
  readonly resourceDependencies?: 'document-directory';
  /** What the viewer uses of the workspace. */
  readonly semanticInputs: readonly ('link-graph' | 'asset-resolver')[];
}

interface ViewerImplementationFields {
  /** One of those in the manifest. */
  readonly id: string;
  readonly providerPolicy?: EditorProviderPolicy;
  /** Looks only at what it is given; asked often, and in the order of the registry. */
  readonly match: (match: EditorViewerMatch) => boolean;
  /** False for a viewer that can do nothing with the beginning of a text. */
  readonly allowPreviewContent?: boolean;
  /** Lays out a text that can only be read. What is edited stays as it is stored, or a save would change the file. */
  readonly normalizeContent?: (content: string, document: EditorDocument) => string;
  /** Every viewer that edits has it, and may refuse what the host would allow. */
  readonly isEditable?: (match: EditorViewerMatch & { readonly content: string }) => boolean;
}

interface EagerPresetViewerImplementation extends ViewerImplementationFields {
  readonly render: (context: PresetViewerRenderContext) => ReactNode;
  /** What it draws with, where that has to load first. */
  readonly waitsFor?: LazyViewer;
  readonly load?: undefined;
}

/** Heavy: its code loads when it is first needed. */
interface LazyPresetViewerImplementation extends ViewerImplementationFields {
  readonly render?: undefined;
  readonly load: () => Promise<{ readonly default: ComponentType<PresetViewerRenderContext> }>;
}

/** Drawn by the host outside the page. */
interface IsolatedPresetViewerImplementation extends ViewerImplementationFields {
  readonly render?: undefined;
  readonly load?: undefined;
}

export type PresetViewerImplementation =
  | EagerPresetViewerImplementation
  | LazyPresetViewerImplementation
  | IsolatedPresetViewerImplementation;

interface Resolved extends PresetViewerDefinition {
  readonly providerPolicy: EditorProviderPolicy;
}
type EagerPresetViewerContribution = EagerPresetViewerImplementation & Resolved;
export type LazyPresetViewerContribution = LazyPresetViewerImplementation & Resolved;
export type IsolatedPresetViewerContribution = IsolatedPresetViewerImplementation & Resolved;

/** A viewer together with what the manifest says of it. */
export type PresetViewerContribution =
  | EagerPresetViewerContribution
  | LazyPresetViewerContribution
  | IsolatedPresetViewerContribution;
