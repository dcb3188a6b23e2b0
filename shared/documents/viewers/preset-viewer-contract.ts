/*
 * The words in which every built-in viewer tells the application what it needs. Which files it opens is no part of
 * this: that stands in the list of file formats.
 */

/** Grows with every change of the words or of their meaning. */
export const PRESET_VIEWER_CONTRACT_VERSION = 8;
export type PresetViewerContractVersion = typeof PRESET_VIEWER_CONTRACT_VERSION;

/** What a viewer can do. Only documents that get a placeholder may go to a plug-in. */
export const PRESET_VIEWER_CAPABILITIES = Object.freeze(['edit', 'preview', 'placeholder'] as const);
export type CoreViewerCapability = (typeof PRESET_VIEWER_CAPABILITIES)[number];

/** What a viewer is given: the text, an address of the file, both, a reader that it opens itself, or only the entry. */
export const PRESET_VIEWER_SOURCES = Object.freeze([
  'content',
  'resource',
  'resource-session',
  'content-and-resource',
  'none',
] as const);
export type PresetViewerSource = (typeof PRESET_VIEWER_SOURCES)[number];

/** A "lazy" viewer is heavy and loads when it is first needed. */
export const PRESET_VIEWER_RUNTIMES = Object.freeze(['eager', 'lazy'] as const);
export type PresetViewerRuntime = (typeof PRESET_VIEWER_RUNTIMES)[number];

/** Where the viewer draws: on the page, or in a web view of its own. */
export const PRESET_VIEWER_SURFACE_ISOLATIONS = Object.freeze(['inline', 'isolated-webcontents'] as const);
export type PresetViewerSurfaceIsolation = (typeof PRESET_VIEWER_SURFACE_ISOLATIONS)[number];

/** Where its heavy work runs. */
export const PRESET_VIEWER_COMPUTE_ISOLATIONS = Object.freeze([
  'main-thread',
  'worker',
  'browser-engine',
  'native-process',
] as const);
export type PresetViewerComputeIsolation = (typeof PRESET_VIEWER_COMPUTE_ISOLATIONS)[number];

/** Whether markup of the document runs in a frame that may do little. */
export const PRESET_VIEWER_CONTENT_SANDBOXES = Object.freeze(['none', 'sandboxed-frame'] as const);
export type PresetViewerContentSandbox = (typeof PRESET_VIEWER_CONTENT_SANDBOXES)[number];

export const PRESET_VIEWER_MEMORY_CLASSES = Object.freeze(['small', 'medium', 'large'] as const);
export type PresetViewerMemoryClass = (typeof PRESET_VIEWER_MEMORY_CLASSES)[number];

/** Style sheets go by the family and the traits. */
export const VIEWER_SURFACE_FAMILIES = Object.freeze([
  'document',
  'code',
  'grid',
  'canvas',
  'media',
  'embedded',
  'fallback',
] as const);
export type ViewerSurfaceFamily = (typeof VIEWER_SURFACE_FAMILIES)[number];

export const VIEWER_SURFACE_TRAITS = Object.freeze([
  'rich-text',
  'monospace',
  'tabular',
  'scrollable',
  'zoomable',
  'paginated',
  'sandboxed',
] as const);
export type ViewerSurfaceTrait = (typeof VIEWER_SURFACE_TRAITS)[number];

/** Whether a viewer can draw its first picture while it is hidden, so that the document before stays until then. */
export const VIEWER_SURFACE_PREPARATIONS = Object.freeze(['hidden-safe', 'requires-visible'] as const);
export type ViewerSurfacePreparation = (typeof VIEWER_SURFACE_PREPARATIONS)[number];

/** What tells that the first picture can be trusted. */
export const VIEWER_SURFACE_READINESS_SIGNALS = Object.freeze([
  'dom-stable',
  'decoded-resource',
  'frame-paint',
  'first-rendered-frame',
  'media-metadata',
] as const);
export type ViewerSurfaceReadinessSignal = (typeof VIEWER_SURFACE_READINESS_SIGNALS)[number];

/** What one view of a document may use. */
export interface PresetViewerResourcePolicy {
  readonly memoryClass: PresetViewerMemoryClass;
  /** Of text in UTF-8, or of the file that is shown. */
  readonly maxSourceBytes: number;
  readonly maxCanvasPixels: number;
  readonly maxActiveCanvases: number;
  readonly maxWorkers: number;
}

/** What may happen by itself after a view has failed. */
export interface PresetViewerRecoveryPolicy {
  readonly maxAutomaticRetries: 0 | 1;
  readonly supportsSafeMode: boolean;
}
