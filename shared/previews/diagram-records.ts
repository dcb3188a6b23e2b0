import { isFields } from '../fields.ts';

export interface DiagramRequest {
  /** Names the request among those of its page. */
  readonly id: string;
  /** The text of the diagram. */
  readonly source: string;
  readonly config: object;
}

/** In milliseconds. */
export type DiagramTimings = Readonly<Record<string, number>>;

export type DiagramResult =
  | { readonly ok: true; readonly svg: string; readonly timings: DiagramTimings }
  | { readonly ok: false; readonly error: string; readonly timings?: DiagramTimings };

export const MAX_DIAGRAM_SOURCE_BYTES = 128 * 1024;
export const MAX_DIAGRAM_SVG_BYTES = 4 * 1024 * 1024;
const MAX_CONFIG_BYTES = 16 * 1024;
const MAX_ERROR_LENGTH = 512;

/** Fails for anything that could not be drawn. */
export function parseDiagramRequest(given: unknown): DiagramRequest {
  const { id, source, config } = isFields(given) ? given : {};
  const isValid =
    typeof id === 'string' &&
    /^[\w-]{1,100}$/.test(id) &&
    typeof source === 'string' &&
    source.trim() !== '' &&
    isWithin(source, MAX_DIAGRAM_SOURCE_BYTES) &&
    isFields(config) &&
    isWithin(JSON.stringify(config), MAX_CONFIG_BYTES);
  if (!isValid) throw new Error('Invalid diagram render request.');
  return { id, source, config };
}

/** What the page that draws has answered; null when it is no answer at all. */
export function parseDiagramResult(given: unknown): DiagramResult | null {
  const { ok, svg, error, timings } = isFields(given) ? given : {};
  if (ok === false && typeof error === 'string') return { ok, error: error.slice(0, MAX_ERROR_LENGTH) };
  const isDrawn = ok === true && typeof svg === 'string' && isWithin(svg, MAX_DIAGRAM_SVG_BYTES);
  return isDrawn ? { ok, svg, timings: (timings ?? {}) as DiagramTimings } : null;
}

function isWithin(text: string, maxBytes: number): boolean {
  return text.length <= maxBytes && new TextEncoder().encode(text).length <= maxBytes;
}
