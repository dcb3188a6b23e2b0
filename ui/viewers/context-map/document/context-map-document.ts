import { isFields } from '#shared/fields.ts';
import { writeFields } from '../../../documents/models/unknown-fields.ts';
import { readMapPath } from './map-paths.ts';

/** How far somebody has dragged a node, in pixels at zoom 1. */
export interface ContextMapNodeOffset {
  readonly x: number;
  readonly y: number;
}

/** How somebody has arranged the map of a folder. The links in it are never stored. */
export interface ContextMapDocument {
  readonly version: 1;
  /** The folder that holds the file. */
  readonly scope: '.';
  readonly layout: {
    /** The folders that are open; paths below the scope, like those of `offsets`. */
    readonly expanded: readonly string[];
    readonly offsets: ReadonlyMap<string, ContextMapNodeOffset>;
  };
}

export interface ParsedContextMapDocument {
  readonly document: ContextMapDocument;
  /** Why the text could not be read; the document is then an empty map. */
  readonly error: string | null;
  readonly ok: boolean;
}

export const CONTEXT_MAP_FILE_EXTENSION = '.contextmap';
export const CONTEXT_MAP_MIME_TYPE = 'application/vnd.marrovek.context-map+json';
export const CONTEXT_MAP_DOCUMENT_VERSION = 1;

const MAX_OFFSET = 1_000_000;
/** Nobody opens and drags so many by hand, and every change writes all of them. */
const MAX_ENTRIES = 20_000;

const DEFAULT_DOCUMENT: ContextMapDocument = Object.freeze({
  version: CONTEXT_MAP_DOCUMENT_VERSION,
  scope: '.',
  layout: Object.freeze({ expanded: Object.freeze([]), offsets: new Map() }),
});
/** The same order for everybody, whatever language they read. */
const byName = new Intl.Collator('en');

export function createDefaultContextMapDocument(): ContextMapDocument {
  return DEFAULT_DOCUMENT;
}

export function createDefaultContextMapDocumentContent(): string {
  return serializeContextMapDocument(DEFAULT_DOCUMENT);
}

export function isContextMapFilename(name: string): boolean {
  return name.toLowerCase().endsWith(CONTEXT_MAP_FILE_EXTENSION);
}

export function parseContextMapDocument(content: string): ParsedContextMapDocument {
  try {
    return { document: readDocument(JSON.parse(content)), error: null, ok: true };
  } catch (error) {
    return { document: DEFAULT_DOCUMENT, error: (error as Error).message, ok: false };
  }
}

function readDocument(value: unknown): ContextMapDocument {
  assert(isFields(value), 'Context Map must contain a JSON object.');
  const { version, scope, layout } = value;
  assert(version === CONTEXT_MAP_DOCUMENT_VERSION, `Unsupported Context Map version: ${String(version)}.`);
  assert(scope === '.', 'Context Map scope must be relative to its containing folder.');
  assert(isFields(layout), 'Context Map layout is missing.');
  const expanded = readPaths(layout['expanded']);
  assert(expanded, 'Context Map expanded paths are invalid.');
  const offsets = readOffsets(layout['offsets']);
  assert(offsets, 'Context Map node offsets are invalid.');
  assert(expanded.length + offsets.size <= MAX_ENTRIES, 'Context Map has too many entries.');
  // Fields of newer versions stay where they are.
  return { ...value, version, scope, layout: { ...layout, expanded, offsets } };
}

function assert(condition: unknown, message: string): asserts condition {
  if (!condition) throw new Error(message);
}

function readPaths(value: unknown): readonly string[] | null {
  if (!Array.isArray(value)) return null;
  const paths = value.map((path) => (typeof path === 'string' ? readMapPath(path) : null));
  return paths.includes(null) ? null : [...new Set(paths as string[])].filter((path) => path !== '.');
}

function readOffsets(value: unknown): ContextMapDocument['layout']['offsets'] | null {
  if (!isFields(value)) return null;
  const offsets = new Map<string, ContextMapNodeOffset>();
  for (const [name, offset] of Object.entries(value)) {
    const path = readMapPath(name);
    if (path === null || path === '.' || !isFields(offset)) return null;
    const { x, y } = offset;
    if (!isDistance(x) || !isDistance(y)) return null;
    offsets.set(path, { ...offset, x: roundToHundredths(x), y: roundToHundredths(y) });
  }
  return offsets;
}

const isDistance = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && Math.abs(value) <= MAX_OFFSET;

/** Halves are rounded up. */
export function roundToHundredths(value: number): number {
  return Math.round(value * 100) / 100 + 0; // no negative zero
}

/** Leaves out what could not be read again: one such entry would make the whole map unreadable. */
export function serializeContextMapDocument(document: ContextMapDocument): string {
  const { layout } = document;
  const expanded = layout.expanded.filter((path) => readMapPath(path) !== null).toSorted();
  const offsets = [...layout.offsets]
    .filter(([path, { x, y }]) => readMapPath(path) !== null && isDistance(x) && isDistance(y))
    .toSorted(([one], [other]) => byName.compare(one, other))
    .map(([path, offset]) => {
      const place = { x: roundToHundredths(offset.x), y: roundToHundredths(offset.y) };
      return [path, writeFields(place, offset)] as const;
    });
  const written = writeFields(
    {
      version: CONTEXT_MAP_DOCUMENT_VERSION,
      scope: '.',
      layout: writeFields({ expanded, offsets: Object.fromEntries(offsets) }, layout),
    },
    document,
  );
  return `${JSON.stringify(written, null, 2)}\n`;
}
