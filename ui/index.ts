/*
 * What other hosts, test pages and pages of plug-ins may use of `ui/`. Some of it serves only them. The application itself
 * imports each thing from its own file: this one would load every viewer.
 */

export type {
  PresetViewerDefinition,
  PresetViewerManifest,
} from '#shared/documents/viewers/parse-preset-viewer-manifest.ts';
export {
  PRESET_VIEWER_CAPABILITIES,
  PRESET_VIEWER_CONTRACT_VERSION,
  PRESET_VIEWER_COMPUTE_ISOLATIONS,
  PRESET_VIEWER_CONTENT_SANDBOXES,
  PRESET_VIEWER_MEMORY_CLASSES,
  PRESET_VIEWER_RUNTIMES,
  PRESET_VIEWER_SOURCES,
  PRESET_VIEWER_SURFACE_ISOLATIONS,
  VIEWER_SURFACE_PREPARATIONS,
  VIEWER_SURFACE_READINESS_SIGNALS,
  VIEWER_SURFACE_FAMILIES,
  VIEWER_SURFACE_TRAITS,
  type PresetViewerContractVersion,
  type PresetViewerComputeIsolation,
  type PresetViewerContentSandbox,
  type PresetViewerRecoveryPolicy,
  type PresetViewerResourcePolicy,
  type PresetViewerRuntime,
  type PresetViewerSource,
  type PresetViewerSurfaceIsolation,
  type ViewerSurfacePreparation,
  type ViewerSurfaceReadinessSignal,
  type ViewerSurfaceFamily,
  type ViewerSurfaceTrait,
  type CoreViewerCapability,
  type PresetViewerMemoryClass,
} from '#shared/documents/viewers/preset-viewer-contract.ts';
export {
  coreViewerCapability,
  getPresetViewerDefinition,
  getPresetViewerDefinitionForViewerId,
  PRESET_VIEWER_MANIFEST,
} from '#shared/documents/viewers/preset-viewer-manifest.ts';
export type {
  ViewerHostApiV1,
  ViewerDocumentMeta,
  ViewerResourceHandleMeta,
  ViewerResourceRangeRequest,
  ViewerThemeSnapshot,
} from '#shared/plug-ins/viewer-host-api.ts';
export {
  EMPTY_VIEWER_PACK_SNAPSHOT,
  type ViewerPackDescriptor,
  type ViewerPackFormatContribution,
  type ViewerPackSessionDescriptor,
} from '#shared/plug-ins/viewer-pack-records.ts';
export {
  findPackCandidates,
  resolveViewerRoute,
  type ResolveViewerRouteInput,
  type ViewerRoutePlaceholderReason,
  type ViewerRouteResult,
} from '#shared/plug-ins/viewer-pack-route.ts';
export { createAiEditFile, createAiEditRequest } from '#shared/edit-review/ai-edit-diff.ts';
export {
  getAiEditFileForPath,
  type AiEditFile,
  type AiEditFileStatus,
  type AiEditHunk,
  type AiEditRequest,
  type AiEditHunkKind,
  type AiEditHunkState,
  type AiEditLineRange,
  getAiEditTotals,
} from '#shared/edit-review/ai-edit-records.ts';
export { isTextLikeFileFormat } from '#shared/files/file-format-kind.ts';
export type { AppPreviewStatus, AppPreviewResult } from '#shared/previews/app-preview-result.ts';
export type {
  DatabaseInfo,
  DatabasePage,
  DatabasePageRequest,
} from '#shared/previews/databases/database-records.ts';
export type { Workspace } from '#shared/projects/workspace-record.ts';
export {
  STANDARD_CONTROL_SIZE,
  resolveCssPixelCustomProperty,
  useCssPixelCustomProperty,
} from './appearance/css-pixel-custom-property.ts';
export { EditorAppearanceProvider, useEditorAppearanceRevision } from './appearance/editor-appearance.tsx';
export {
  dispatchTypographyChange,
  subscribeTypographyChanges,
  type TypographyChangeDetail,
  type TypographyChangePhase,
  TYPOGRAPHY_CHANGE_EVENT,
} from './appearance/typography-changes.ts';
export {
  auxiliaryWorkbenchReducer,
  canSplitAuxiliaryWorkbenchItem,
  getActiveAuxiliaryWorkbenchGroup,
  type AuxiliaryWorkbenchAction,
  type AuxiliaryWorkbenchGroup,
  type AuxiliaryWorkbenchItem,
  type AuxiliaryWorkbenchState,
  findAuxiliaryWorkbenchItemGroup,
} from './auxiliary-workbench/workbench-model.ts';
export type {
  AppPreviewPackageManager,
  AppPreviewProjectCandidate,
  AppPreviewHtmlCandidate,
  AppPreviewDetectionResult,
  AppPreviewSetup,
  AppPreviewConfigureRequest,
  AppPreviewConfigureResult,
  AppPreviewController,
} from './core/app-preview.ts';
export {
  isDocumentDataNode,
  type DataNodeKind,
  type DocumentDataNodeKind,
  type DataNodeStatus,
  type DataSourceKind,
  type DataNode,
  type DocumentDataNode,
  type FileContent,
} from './core/data-node.ts';
export type {
  OfficeDocumentConversionResult,
  OfficeDocumentConversionOptions,
  OfficeDocumentConverter,
  DataImportResult,
  DataCopyOptions,
  DataCopyResult,
  DataFileUrlPurpose,
  DataFileUrlOptions,
  DataReadOptions,
  DataCapabilities,
  DataPort,
  DataTemplateInstantiationRequest,
  DataTemplateInstantiationResult,
} from './core/data-port.ts';
export {
  assertValidDataResourceReference,
  collectDataResourceAncestors,
  getDataResourceName,
  getDataResourceParent,
  isDataResourceDescendant,
  isDataResourceUri,
  isSameDataResource,
  joinDataResourcePath,
  normalizeDataResourcePath,
  rebaseDataResourcePath,
  qualifyDataResourcePath,
} from './core/data-resource-path.ts';
export type {
  DocumentPersistenceKind,
  DocumentStorageIdentity,
  DocumentPersistenceReason,
  DocumentPersistenceRequest,
  DocumentPersistenceSuccess,
  DocumentPersistenceConflict,
  DocumentPersistenceFailure,
  DocumentPersistenceResult,
  DocumentPersistencePort,
} from './core/document-persistence.ts';
export {
  FILE_FORMATS,
  FILE_SEMANTIC_KINDS,
  UNKNOWN_FORMAT,
  getFileSemanticKind,
  getMatchedExtension,
  getSemanticKindForFormat,
  resolveFileFormat,
  type FileCategory,
  type FileFormat,
  type FileSemanticKind,
  type GenericViewerId,
  type IngestStrategy,
  type SpecialViewerId,
  type ViewerId,
  isKnownFileFormat,
} from './core/file-formats.ts';
export {
  getRendererPerformanceTracker,
  RendererPerformanceTracker,
  type RendererPerformanceStage,
  type RendererPerformanceSummary,
  type RendererPerformanceTrace,
} from './core/performance/renderer-performance.ts';
export { RENDERER_ASSET_PATHS, resolveRendererPublicAssetUrl } from './core/renderer-assets.ts';
export {
  canonicalizeResourcePath,
  rebaseResourcePath,
  type CanonicalResourcePath,
} from './core/resource-path.ts';
export {
  ResourceUriIdentityService,
  canonicalizeResourceUri,
  createResourceUri,
  createWorkspaceResourceUri,
  createWorkspaceRootUri,
  getWorkspaceResourcePath,
  parseResourceUri,
  type ParsedResourceUri,
  type ResourceUri,
  type ResourceUriIdentityOptions,
} from './core/resource-uri.ts';
export {
  closestWorkbenchSplitDropEdge,
  workbenchSplitDefinition,
  type WorkbenchSplitDropDefinition,
  type WorkbenchSplitDropEdge,
} from './core/split-tree/split-drop-geometry.ts';
export {
  workbenchSplitNodeMinimumSize,
  workbenchSplitRatioBounds,
  type WorkbenchSplitMinimumSize,
  type WorkbenchSplitRatioBounds,
} from './core/split-tree/split-tree-constraints.ts';
export {
  collectWorkbenchSplitLeaves,
  createWorkbenchSplit,
  extractWorkbenchSplitLeaf,
  findWorkbenchSplitLeaf,
  insertWorkbenchSplitLeafAtEdge,
  isWorkbenchSplit,
  mapWorkbenchSplitLeaves,
  moveWorkbenchSplitLeafToEdge,
  nextWorkbenchSplitNumericId,
  replaceWorkbenchSplitNode,
  updateWorkbenchSplitRatio,
  type ExtractWorkbenchSplitLeafResult,
  type MoveWorkbenchSplitLeafResult,
  type WorkbenchSplit,
  type WorkbenchSplitDirection,
  type WorkbenchSplitLeaf,
  type WorkbenchSplitNode,
  type WorkbenchSplitPlacement,
  findDirectSiblingWorkbenchSplit,
  mapWorkbenchSplitNodes,
  visitWorkbenchSplitNodes,
} from './core/split-tree/split-tree-model.ts';
export type {
  EditorPreviewServices,
  DatabasePreviewSession,
  DatabasePreviewPort,
} from './core/preview-services.ts';
export {
  WorkbenchWorkspaceContext,
  createWorkbenchWorkspace,
  createWorkspaceFolder,
  type WorkspaceDisposable,
  type WillChangeWorkspaceFoldersEvent,
  type WorkbenchWorkspace,
  type WorkbenchWorkspaceId,
  type WorkspaceFolder,
  type WorkspaceFolderCapabilities,
  type WorkspaceFolderId,
  type WorkspaceFolderTrustState,
  type WorkspaceFoldersChange,
} from './core/workbench-workspace.ts';
export {
  type WorkspaceContentChange,
  createWorkspaceContentChange,
} from './core/workspace-content-change.ts';
export {
  closeAllDocumentWorkingCopies,
  closeDocumentWorkingCopiesUnderResource,
  flushActiveDocumentSessions,
} from './documents/moves/close-documents.ts';
export { ConflictMarkerBanner } from './viewers/conflicts/conflict-marker-banner.tsx';
export {
  withEditorDocumentOperations,
  reconcilePendingDocumentOperations,
} from './documents/moves/document-resource-operations.ts';
export type {
  DocumentPersistedCommit,
  DocumentSessionStatus,
  EditorSaveMode,
} from './documents/editing/document-session-types.ts';
export {
  EditorPaneMenuContributionProvider,
  useEditorPaneMenuContributionPublisher,
  type EditorPaneMenuContribution,
  type EditorPaneMenuSegmentedControl,
  type EditorPaneMenuCommand,
  type EditorPaneMenuItem,
  type EditorPaneMenuSegmentedOption,
  type EditorPaneMenuToggle,
} from './viewers/pane-menu/editor-pane-menu-contribution.tsx';
export {
  EditorSaveButton as SaveStatusButton,
  type EditorSaveButtonProps as SaveStatusButtonProps,
  type SaveStatus,
} from './documents/editing/editor-save-button.tsx';
export { createDocumentAssetImportPort } from './documents/inputs/document-asset-import.ts';
export { getEditorStorageIdentity } from './documents/inputs/editor-storage-identity.ts';
export {
  createDocumentNavigationPort,
  type DocumentNavigationOptions,
  type DocumentNavigationPort,
  type DocumentReference,
  type DocumentWorkspaceReference,
  type DocumentWorkspaceReferenceStatus,
  type WorkspaceDocumentReferenceResolution,
} from './documents/links/document-navigation.ts';
export {
  parseDocumentReferenceIntent,
  type DocumentDeniedReference,
  type DocumentExternalReference,
  type DocumentReferenceSyntax,
} from './documents/links/document-references.ts';
export { useEditorTaskOwner } from './documents/open-document-context.tsx';
export {
  invalidateDocumentInputs,
  getDocumentWorkingCopyStatuses,
  subscribeDocumentWorkingCopyStatuses,
} from './documents/open-documents.ts';
export { acquireEditorHostLease } from './documents/tasks/editor-host-leases.ts';
export { retireEditorTasks } from './documents/tasks/retire-editor-tasks.ts';
export { holdEditorRuntimeAdmission } from './documents/tasks/runtime-admission.ts';
export {
  DataNodeEditorHost,
  DataNodeEditorHost as EditorHost,
  type DataNodeEditorHostProps,
  type DataNodeEditorHostProps as EditorHostProps,
} from './editor-area/document-view/data-node-editor-host.tsx';
export {
  EditorDocumentHost,
  type EditorDocumentHostProps,
} from './editor-area/document-view/editor-document-host.tsx';
export { FilePreview, type FilePreviewProps } from './editor-area/document-view/file-preview.tsx';
export {
  PresetViewerRuntimeHostProvider,
  type IsolatedPresetViewerSurfaceRenderer,
  type PresetViewerRuntimeHostAdapter,
} from './editor-area/document-view/preset-viewer-runtime-host.tsx';
export { useDocumentInput } from './editor-area/document-view/use-document-input.ts';
export {
  EMPTY_EDITOR_GROUP,
  activateEditor,
  closeEditor,
  closeEditorsUnderResource,
  createEditorInput,
  openEditor,
  rebaseEditorResources,
  type EditorGroupState,
  type EditorInput,
  type EditorResourceReference,
  type EditorResourceDescriptor,
} from './editor-area/panes/editor-group.ts';
export {
  activateEditorPane,
  assignEditorToActivePane,
  assignEditorToPane,
  closeEditorPane,
  createEditorPaneLayout,
  getActiveEditorPane,
  getEditorPanes,
  moveEditorPane,
  parseEditorPaneLayoutState,
  rebaseEditorPaneResources,
  removeEditorFromPanes,
  splitEditorPane,
  updateEditorSplitRatio,
  type EditorPaneLayoutLeaf,
  type EditorPaneLayoutNode,
  type EditorPaneLayoutState,
  type EditorSplitDirection,
  type EditorSplitPlacement,
  clampEditorSplitRatio,
  type EditorPaneSplitOptions,
} from './editor-area/panes/editor-pane-layout.ts';
export {
  EXPLORER_REFERENCE_DRAG_TYPE,
  EXPLORER_TREE_NODE_DRAG_TYPE,
  classifyReferenceDataTransfer,
  hasFileReferenceDataTransferSource,
  hasReferenceDataTransferSource,
  parseExplorerReferenceDrag,
  serializeExplorerReferenceDrag,
  type ExplorerReferenceDragEntry,
  type ExplorerReferenceDragPayload,
  type ReferenceDataTransferSource,
  EXPLORER_REFERENCE_DRAG_VERSION,
} from './explorer/tree/explorer-reference-drag.ts';
export type { ExplorerSelectionIntent } from './explorer/tree/explorer-tree-row.tsx';
export { ExplorerTree, type ExplorerTreeProps } from './explorer/tree/explorer-tree.tsx';
export {
  ProjectsHeader as WorkspaceHeader,
  type BreadcrumbSegment,
  type ProjectsHeaderProps as WorkspaceHeaderProps,
} from './explorer/tree/projects-header.tsx';
export type { DataWorkspaceProps, DataWorkspaceState } from './explorer/workspace/data-workspace-props.ts';
export { DataWorkspace } from './explorer/workspace/data-workspace.tsx';
export type {
  DataWorkspaceExplorerSession,
  DataWorkspaceFolderExpansionStrategy,
} from './explorer/workspace/workspace-tree.ts';
export {
  AGENT_BRAND_CATALOG,
  AGENT_BRAND_IDS,
  getAgentBrand,
  resolveAgentBrand,
  type AgentBrandDefinition,
  type AgentBrandId,
} from './kit/agent-brands/agent-brand-catalog.ts';
export {
  AgentBrandImage,
  AgentMonochromeBrandImage,
  isMonochromeAgentBrandId,
  type MonochromeAgentBrandId,
  MONOCHROME_AGENT_BRAND_IDS,
} from './kit/agent-brands/agent-brand-image.tsx';
export { Button, IconButton, type ButtonProps, type IconButtonProps } from './kit/controls/button.tsx';
export { EmptyState, type EmptyStateProps } from './kit/controls/empty-state.tsx';
export {
  DotsLoader,
  InlineLoading,
  PulseGridLoader,
  type LoaderSize,
  type LoaderTone,
} from './kit/controls/loading-indicator.tsx';
export {
  DEFAULT_PULSE_GRID_PRESET_ID,
  PULSE_GRID_ORBIT_FRAMES,
  PULSE_GRID_POINTS,
  PULSE_GRID_PRESET_FRAMES,
  PULSE_GRID_PRESET_IDS,
  getPulseGridPointAppearance,
  usePulseGridPlayback,
  type PulseGridFrame,
  type PulseGridFrameEntry,
  type PulseGridFrames,
  type PulseGridPoint,
  type PulseGridPointAppearance,
  type PulseGridPointState,
  type PulseGridPresetId,
  type PulseGridSpriteCell,
  type PulseGridSpriteRow,
  DEFAULT_PULSE_GRID_FRAME_DURATION_MS,
  PULSE_GRID_DEFAULT_FRAMES,
  PULSE_GRID_A_FRAMES,
  PULSE_GRID_B_FRAMES,
  PULSE_GRID_C_FRAMES,
  pulseGridFrame,
} from './kit/controls/pulse-grid-sequence.ts';
export { StatusBadge, type StatusBadgeProps } from './kit/controls/status-badge.tsx';
export {
  FILE_VISUAL_KINDS,
  getFileVisualKind,
  type FileIconThemeId,
  type FileVisualKind,
  getFileAccent,
  getFileExtension,
} from './kit/file-icons/file-icon-model.ts';
export {
  FILE_ICON_THEMES,
  parseFileIconThemeId,
  isFileIconThemeId,
} from './kit/file-icons/file-icon-themes.ts';
export { FileGlyphIcon, FilePreviewIcon } from './kit/file-icons/file-icons.tsx';
export {
  CollapsiblePaneFrame,
  type CollapsiblePaneFrameProps,
  type CollapsiblePanePresentation,
  type CollapsiblePanePresentationPhase,
} from './kit/panes/collapsible-pane-frame.tsx';
export {
  beginCollapsiblePaneGesture,
  finishCollapsiblePaneGesture,
  moveCollapsiblePaneGesture,
  resolveCollapsiblePaneGestureConfig,
  type CollapsiblePaneDirection,
  type CollapsiblePaneGestureCommit,
  type CollapsiblePaneGestureConfig,
  type CollapsiblePaneGesturePhase,
  type CollapsiblePaneGestureState,
  type CollapsiblePaneSide,
} from './kit/panes/collapsible-pane-gesture.ts';
export {
  SidebarResizeHandle,
  type CollapsedPaneEdgeSide,
  type SidebarResizeHandleProps,
  type SidebarResizeIntent,
} from './kit/panes/sidebar-resize-handle.tsx';
export {
  useCollapsiblePaneResize,
  type CollapsiblePaneResizeState,
  type UseCollapsiblePaneResizeOptions,
} from './kit/panes/use-collapsible-pane-resize.ts';
export {
  usePaneResizeDrag,
  type PaneResizeDragPoint,
  type PaneResizeDragSession,
  type UsePaneResizeDragOptions,
} from './kit/panes/use-pane-resize-drag.ts';
export {
  hasVerticalOverflow,
  useScrollEdgeState,
  type ScrollableStateOptions,
  type ScrollEdgeState,
  type ScrollEdgeStateOptions,
} from './kit/scrolling/use-scroll-edge-state.ts';
export {
  useScrollableDescendantClasses,
  type ScrollableDescendantClassOptions,
} from './kit/scrolling/use-scrollable-descendant-classes.ts';
export {
  SidebarEmptyState,
  SidebarList,
  SidebarRoot,
  SidebarRow,
  SidebarScrollArea,
  type SidebarEmptyStateProps,
  type SidebarListProps,
  type SidebarRootProps,
  type SidebarRowProps,
  type SidebarScrollAreaProps,
} from './kit/sidebar/sidebar.tsx';
export {
  shouldVirtualizeSidebarList,
  useVirtualSidebarWindow,
  type VirtualSidebarWindow,
  type VirtualSidebarWindowOptions,
  SIDEBAR_VIRTUALIZATION_MAX_MOUNTED_ROWS,
  SIDEBAR_VIRTUALIZATION_THRESHOLD,
} from './kit/sidebar/use-virtual-sidebar-window.ts';
export { VirtualSidebarList, type VirtualSidebarListProps } from './kit/sidebar/virtual-sidebar-list.tsx';
export {
  CONTEXT_MAP_DOCUMENT_VERSION,
  CONTEXT_MAP_FILE_EXTENSION,
  CONTEXT_MAP_MIME_TYPE,
  createDefaultContextMapDocument,
  createDefaultContextMapDocumentContent,
  isContextMapFilename,
  parseContextMapDocument,
  serializeContextMapDocument,
  type ContextMapDocument,
  type ContextMapNodeOffset,
  type ParsedContextMapDocument,
} from './viewers/context-map/document/context-map-document.ts';
export {
  fromContextMapRelativePath,
  getContextMapScopePath,
  toContextMapRelativePath,
} from './viewers/context-map/document/map-paths.ts';
export type { DocumentSourceKind } from './viewers/document-source-kind.ts';
export {
  ExternalViewerAdapter,
  type ExternalViewerAdapterProps,
} from './viewers/external-viewer-adapter.tsx';
export { EditorFindContributionProvider } from './viewers/find/editor-find-context.tsx';
export type {
  EditorFindAdapter,
  EditorFindCommand,
  EditorFindDirection,
  EditorFindResult,
} from './viewers/find/editor-find-contract.ts';
export { commitEditorLayout } from './viewers/surface/editor-layout.ts';
export {
  EMPTY_MARKDOWN_LINK_COMMANDS,
  EMPTY_MARKDOWN_WORKSPACE_ENVIRONMENT,
  type MarkdownBacklink,
  type MarkdownBacklinkReference,
  type MarkdownDialectId,
  type MarkdownHtmlTrustMode,
  type MarkdownLinkCommands,
  type MarkdownLinkGraph,
  type MarkdownWorkspaceEnvironment,
  type MarkdownWikiLinkResolvedTarget,
} from './viewers/markdown-workspace.ts';
export {
  resolveMarkdownContentLanguage,
  type MarkdownContentLanguageResolution,
  normalizeContentLanguage,
} from './viewers/markdown/editor/content-language.ts';
export {
  getMermaidThemeSnapshot,
  subscribeMermaidThemeChanges,
  type MermaidThemeSnapshot,
} from './viewers/markdown/features/diagram/diagram-theme.ts';
export type {
  MermaidRenderRequest,
  MermaidRenderTransport,
} from './viewers/markdown/features/diagram/render-service.ts';
export {
  createMarkdownLinkGraphIndex,
  type MarkdownLinkGraphDocument,
} from './viewers/markdown/links/backlink-index.ts';
export type { MarkdownLinkGraphIndexSnapshot } from './viewers/markdown/links/link-graph.ts';
export {
  MarkdownLinkIndexCoordinator,
  type MarkdownLinkIndexDocumentReader,
  type MarkdownLinkIndexRequest,
} from './viewers/markdown/links/link-index-coordinator.ts';
export {
  MARKDOWN_FORMAT_ACTIVE_EVENT,
  MARKDOWN_FORMAT_SHORTCUT_EVENT,
  isMarkdownFormatCommand,
  type MarkdownFormatCommand,
} from './viewers/markdown/markdown-format-events.ts';
export { definePresetViewer } from './viewers/preset-viewer.ts';
export { PlainTextEditor, type PlainTextEditorProps } from './viewers/text/plain-text-editor.tsx';
export {
  DEFAULT_EDITOR_INTERACTION_PREFERENCES,
  type EditorInteractionPreferences,
  type EditorDocument,
  type EditorViewerMatch,
  type PresetViewerContribution,
  type PresetViewerImplementation,
  type PresetViewerRenderContext,
  type OfficeEditorAction,
  type OfficeEditorActionResolver,
} from './viewers/viewer-contract.ts';
export {
  resolveViewerRouteForDocument,
  resolveViewerSurfacePreparationForDocument,
  type ExternalViewerSurfaceRenderer,
  type ViewerExtensionHostAdapter,
  type ViewerExtensionInstallFallbackRenderer,
} from './viewers/viewer-pack-routing.ts';
export {
  classifyEditorViewerCapability,
  createPresetViewerRegistry,
  getEditorSourceRequirement,
  PRESET_VIEWER_REGISTRY,
  resolveEditorViewer,
  shouldReadEditorContent,
  getEditorProviderPolicy,
  type PresetViewerRegistry,
  type EditorSourceRequirement,
} from './viewers/viewer-registry.ts';
export {
  compileZodirAdozRun,
  createDefaultZodirAdozDocument,
  createZodirAdozStep,
  extractZodirAdozMentions,
  getZodirAdozAgent,
  isZodirAdozFile,
  parseZodirAdozDocument,
  serializeZodirAdozDocument,
  ZODIRADOZ_AGENT_OPTIONS,
  type ZodirAdozAgentId,
  type ZodirAdozAgentOption,
  type ZodirAdozDocument,
  type ZodirAdozDocumentDefaults,
  type ZodirAdozParseResult,
  type ZodirAdozStep,
} from './viewers/flow/flow-document.ts';
export { type EditorMode } from './viewers/text/text-editor-frame.tsx';
export { CsvTableEditor, type CsvTableEditorProps } from './viewers/csv/csv-table-editor.tsx';
export {
  getFilePreviewKind,
  getPreferredMimeType,
  getPreviewKindForFormat,
  isTextLikeFile,
  type FilePreviewKind,
} from './core/file-preview-kind.ts';
export { FILE_TYPE_ICONS, getFileIcon } from './kit/file-icons/file-type-icons.tsx';
export { useMeasuredElementWidth } from './kit/hooks/use-measured-element-width.ts';
export {
  getDocumentResourceOperations,
  type DocumentResourceOperationResult,
} from './documents/moves/resource-operation-results.ts';
export {
  FileOpenRequestCoordinator,
  type FileOpenRequestToken,
} from './documents/inputs/file-open-request-coordinator.ts';
export { putBoundedFileContent } from './documents/inputs/file-content-cache.ts';
