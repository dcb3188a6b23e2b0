/*
 * Defines the stored index of project icons and the rules for its values, without touching the
 * disk. Parsing checks an unknown value field by field and builds a new index from what it
 * accepts, so unknown fields are dropped. A change likewise returns a new index and leaves the
 * given one alone. Both paths keep to the same limit of records, but parsing refuses an index
 * above it while a change trims.
 */
import { codedError } from '#shared/coded-error.ts';
import { fieldsOf, isFields } from '#shared/fields.ts';
import type { ProjectAssetIcon, ProjectEmojiIcon } from '#shared/appearance/project-appearance.ts';
import { requireAssetId } from './project-icon-address.ts';

const SCHEMA_VERSION = 2;
const LEGACY_SCHEMA_VERSION = 1;
const MAX_PROJECT_RECORDS = 512;
const MAX_EMOJI_LENGTH = 32;
/**
 * One to 128 characters, of which the first is a letter or digit. Upper case is allowed and kept,
 * so names that differ in case are different projects. A leading underscore is refused, which
 * keeps `__proto__` from becoming a key.
 */
const PROJECT_IDENTITY_PATTERN = /^[a-z0-9][a-z0-9:._-]{0,127}$/i;
/** A pictogram, a flag, or a key such as "1️⃣". */
const EMOJI_CHARACTER = /\p{Extended_Pictographic}|[\u{1f1e6}-\u{1f1ff}]|\u20e3/u;
const graphemes = new Intl.Segmenter('en', { granularity: 'grapheme' });

type StoredIcon = Omit<ProjectAssetIcon, 'updatedAt' | 'url'> | Omit<ProjectEmojiIcon, 'updatedAt'>;

interface ProjectRecord {
  readonly icon: StoredIcon;
  readonly updatedAt: string;
}

/** What `index.json` holds. */
export interface ProjectAppearanceIndex {
  readonly schemaVersion: typeof SCHEMA_VERSION;
  /** Counts the changes. */
  readonly revision: number;
  readonly projects: Readonly<Record<string, ProjectRecord>>;
  readonly updatedAt: string;
}

export function createEmptyIndex(updatedAt: string): ProjectAppearanceIndex {
  return { schemaVersion: SCHEMA_VERSION, revision: 0, projects: {}, updatedAt };
}

/** Throws with the first rule that the stored value breaks. An index of the earlier version comes out as a current one. */
export function parseProjectAppearanceIndex(value: unknown): ProjectAppearanceIndex {
  if (!isFields(value)) throw new Error('Project appearance index is corrupt.');
  const { schemaVersion, revision, projects, updatedAt } = value;
  if (schemaVersion !== SCHEMA_VERSION && schemaVersion !== LEGACY_SCHEMA_VERSION) {
    throw new Error('Project appearance index version is unsupported.');
  }
  // Zero is valid: it is the revision of an index that has never changed.
  if (!Number.isSafeInteger(revision) || (revision as number) < 0) {
    throw new Error('Project appearance revision is invalid.');
  }
  if (!isFields(projects)) throw new Error('Project appearance records are invalid.');
  // One bad record makes the whole index fail; none is skipped silently, because the next write
  // would then lose it for good.
  const records = Object.entries(projects).map(([identity, record]) => [
    requireProjectIdentity(identity),
    parseRecord(record, schemaVersion === SCHEMA_VERSION),
  ]);
  if (records.length > MAX_PROJECT_RECORDS) {
    throw new Error('Project appearance index exceeds its record limit.');
  }
  // The result carries the current version whatever was read. A missing time of the index becomes
  // an empty string, whereas a record without a time is an error.
  return {
    schemaVersion: SCHEMA_VERSION,
    revision: revision as number,
    projects: Object.fromEntries(records),
    updatedAt: typeof updatedAt === 'string' ? updatedAt : '',
  };
}

/** The index after one change. Above the limit, the projects that were decorated longest ago lose their icons. */
export function changeIndex(
  index: ProjectAppearanceIndex,
  projectIdentity: string,
  icon: StoredIcon | null,
  updatedAt: string,
): ProjectAppearanceIndex {
  // Copies all records but this one, so the given index stays unchanged.
  const { [projectIdentity]: _, ...others } = index.projects;
  const projects = icon === null ? others : { ...index.projects, [projectIdentity]: { icon, updatedAt } };
  return {
    schemaVersion: SCHEMA_VERSION,
    revision: index.revision + 1,
    projects: trimProjectRecords(projects),
    updatedAt,
  };
}

export function requireProjectIdentity(value: unknown): string {
  if (typeof value === 'string' && PROJECT_IDENTITY_PATTERN.test(value)) return value;
  throw new TypeError('Project identity is invalid.');
}

/** Exactly one emoji, however many characters it is made of. */
export function requireProjectEmoji(value: unknown): string {
  // Length is counted in UTF-16 units and checked first, so segmentation only sees short text. A
  // flag has 4 units but is one grapheme. The letter "a" is one grapheme too, and only the emoji
  // pattern refuses it.
  if (
    typeof value === 'string' &&
    value.length <= MAX_EMOJI_LENGTH &&
    [...graphemes.segment(value)].length === 1 &&
    EMOJI_CHARACTER.test(value) &&
    !/[\p{Cc}\s]/u.test(value)
  ) {
    return value;
  }
  throw codedError('EMOJI_REFUSED', 'Project emoji is invalid.');
}

/**
 * `mayHoldEmoji` is false for the earlier version, so an emoji found there fails as an invalid
 * record.
 */
function parseRecord(record: unknown, mayHoldEmoji: boolean): ProjectRecord {
  if (!isFields(record)) throw new Error('Project appearance record is invalid.');
  const { icon, updatedAt } = record;
  if (typeof updatedAt !== 'string' || updatedAt === '') {
    throw new Error('Project appearance timestamp is invalid.');
  }
  const { kind, mediaType, assetId, value } = fieldsOf(icon);
  if (kind === 'asset' && mediaType === 'image/png') {
    // Only the known fields are copied, and the id is checked here because it later becomes part
    // of a file name.
    return { icon: { kind, assetId: requireAssetId(assetId), mediaType }, updatedAt };
  }
  if (kind === 'emoji' && mayHoldEmoji)
    return { icon: { kind, value: requireProjectEmoji(value) }, updatedAt };
  throw new Error('Project icon record is invalid.');
}

function trimProjectRecords(
  projects: ProjectAppearanceIndex['projects'],
): ProjectAppearanceIndex['projects'] {
  const records = Object.entries(projects);
  // Exactly 512 records are still allowed; with 513 the oldest one goes.
  if (records.length <= MAX_PROJECT_RECORDS) return projects;
  // A time that cannot be parsed gives NaN and counts as 0, so such a record is among the first to
  // be dropped.
  const time = ([, { updatedAt }]: (typeof records)[number]) => Date.parse(updatedAt) || 0;
  const newestFirst = records.toSorted((one, other) => time(other) - time(one));
  return Object.fromEntries(newestFirst.slice(0, MAX_PROJECT_RECORDS));
}
