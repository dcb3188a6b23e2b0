/*
 * The built-in viewers, as far as every process has to know them. The page holds an implementation for each; the main
 * process asks which documents none of them can show.
 */

/** What a viewer can do. Only documents that get a placeholder may go to a plug-in. */
type CoreViewerCapability = 'edit' | 'preview' | 'placeholder';

/** What a viewer is given: the text, an address of the file, both, or only what the folder's list tells. */
type PresetViewerSource = 'content' | 'resource' | 'resource-session' | 'content-and-resource' | 'none';

/** Where the heavy work for a document runs. */
type PresetViewerComputeIsolation = 'main-thread' | 'worker' | 'browser-engine' | 'native-process';

/** Whether markup of the document runs in a frame of its own. */
type PresetViewerContentSandbox = 'none' | 'sandboxed-frame';

/** Style sheets go by these two. */
type ViewerSurfaceFamily = 'document' | 'code' | 'grid' | 'canvas' | 'media' | 'embedded' | 'fallback';
type ViewerSurfaceTrait =
  | 'rich-text'
  | 'monospace'
  | 'tabular'
  | 'scrollable'
  | 'zoomable'
  | 'paginated'
  | 'sandboxed';

/** Whether a viewer can draw its first picture while it is hidden, so that the document before stays until then. */
export type ViewerSurfacePreparation = 'hidden-safe' | 'requires-visible';

/** What one view of a document may use. */
export interface PresetViewerResourcePolicy {
  readonly memoryClass: 'small' | 'medium' | 'large';
  /** Of text in UTF-8, or of the file that is shown. */
  readonly maxSourceBytes: number;
  readonly maxCanvasPixels: number;
  readonly maxActiveCanvases: number;
  readonly maxWorkers: number;
}

export interface PresetViewerDefinition {
  readonly id: string;
  /** Other names under which file formats ask for it. */
  readonly formatViewerIds: readonly string[];
  readonly capability: CoreViewerCapability;
  readonly source: PresetViewerSource;
  readonly computeIsolation: PresetViewerComputeIsolation;
  readonly contentSandbox: PresetViewerContentSandbox;
  readonly resourcePolicy: PresetViewerResourcePolicy;
  readonly surfacePreparation: ViewerSurfacePreparation;
  readonly surfaceFamily: ViewerSurfaceFamily;
  readonly surfaceTraits: readonly ViewerSurfaceTrait[];
}

const MIB = 1024 * 1024;

/** A text that is edited on the page itself. */
const TEXT = {
  formatViewerIds: [],
  capability: 'edit',
  source: 'content',
  computeIsolation: 'main-thread',
  contentSandbox: 'none',
  surfacePreparation: 'hidden-safe',
  resourcePolicy: {
    memoryClass: 'medium',
    maxSourceBytes: 4 * MIB, // more than storage reads as text
    maxCanvasPixels: 0,
    maxActiveCanvases: 0,
    maxWorkers: 0,
  },
} as const;

/** A file that the browser shows by itself. */
const MEDIA = {
  formatViewerIds: [],
  capability: 'preview',
  source: 'resource',
  computeIsolation: 'browser-engine',
  contentSandbox: 'none',
  surfacePreparation: 'requires-visible',
  surfaceFamily: 'media',
  resourcePolicy: { ...TEXT.resourcePolicy, memoryClass: 'large', maxSourceBytes: 4096 * MIB },
} as const;

export const PRESET_VIEWER_MANIFEST = [
  {
    ...TEXT,
    id: 'context-map',
    formatViewerIds: ['context-map-viewer'],
    surfacePreparation: 'requires-visible',
    surfaceFamily: 'canvas',
    surfaceTraits: ['zoomable'],
    resourcePolicy: { ...TEXT.resourcePolicy, maxCanvasPixels: 16 * MIB, maxActiveCanvases: 1 },
  },
  {
    ...TEXT,
    id: 'app-preview',
    capability: 'preview',
    contentSandbox: 'sandboxed-frame',
    surfacePreparation: 'requires-visible',
    surfaceFamily: 'embedded',
    surfaceTraits: ['sandboxed'],
  },
  {
    ...TEXT,
    id: 'markdown',
    formatViewerIds: ['markdown-editor'],
    computeIsolation: 'worker',
    surfaceFamily: 'document',
    surfaceTraits: ['rich-text', 'scrollable'],
    resourcePolicy: { ...TEXT.resourcePolicy, maxWorkers: 1 },
  },
  { ...TEXT, id: 'zodiradoz', surfaceFamily: 'document', surfaceTraits: ['scrollable'] },
  {
    ...TEXT,
    id: 'json',
    formatViewerIds: ['json-table'],
    surfaceFamily: 'code',
    surfaceTraits: ['monospace', 'scrollable'],
  },
  { ...TEXT, id: 'csv-table', surfaceFamily: 'grid', surfaceTraits: ['tabular', 'scrollable'] },
  {
    ...TEXT,
    id: 'html-artifact',
    source: 'content-and-resource',
    contentSandbox: 'sandboxed-frame',
    surfacePreparation: 'requires-visible',
    surfaceFamily: 'embedded',
    surfaceTraits: ['scrollable', 'sandboxed'],
  },
  { ...MEDIA, id: 'image-preview', surfaceTraits: ['zoomable'] },
  {
    ...MEDIA,
    id: 'pdf-preview',
    surfaceFamily: 'document',
    surfaceTraits: ['paginated', 'scrollable', 'zoomable'],
    resourcePolicy: { ...MEDIA.resourcePolicy, maxSourceBytes: 512 * MIB },
  },
  {
    ...MEDIA,
    id: 'database-preview',
    source: 'resource-session',
    computeIsolation: 'native-process',
    surfacePreparation: 'hidden-safe',
    surfaceFamily: 'grid',
    surfaceTraits: ['tabular', 'scrollable'],
  },
  {
    ...MEDIA,
    id: 'office-preview',
    computeIsolation: 'worker',
    surfaceFamily: 'document',
    surfaceTraits: ['paginated', 'scrollable'],
    resourcePolicy: {
      memoryClass: 'large',
      maxSourceBytes: 64 * MIB,
      maxCanvasPixels: 16 * MIB,
      maxActiveCanvases: 8,
      maxWorkers: 1,
    },
  },
  { ...MEDIA, id: 'audio-preview', surfaceTraits: [] },
  { ...MEDIA, id: 'video-preview', surfaceTraits: [] },
  {
    ...TEXT,
    id: 'text',
    formatViewerIds: ['plain-text', 'monaco-code'],
    surfaceFamily: 'code',
    surfaceTraits: ['monospace', 'scrollable'],
  },
  {
    ...TEXT,
    id: 'document-placeholder',
    formatViewerIds: ['binary-placeholder'],
    capability: 'placeholder',
    source: 'none',
    surfaceFamily: 'fallback',
    surfaceTraits: [],
    resourcePolicy: { ...TEXT.resourcePolicy, memoryClass: 'small', maxSourceBytes: 0 },
  },
] as const satisfies readonly PresetViewerDefinition[];

export type PresetViewerId = (typeof PRESET_VIEWER_MANIFEST)[number]['id'];

/** By its own name or by one that formats use. */
export function getPresetViewerDefinitionForViewerId(viewerId: string): PresetViewerDefinition {
  const viewers: readonly PresetViewerDefinition[] = PRESET_VIEWER_MANIFEST;
  const found = viewers.find(
    ({ id, formatViewerIds }) => id === viewerId || formatViewerIds.includes(viewerId),
  );
  if (!found) throw new TypeError(`Core viewer ${viewerId || '<empty>'} is not declared in the manifest.`);
  return found;
}
