/*
 * Turns unchecked metadata into frozen theme manifests, or throws a `TypeError` at the first
 * broken rule. The manifest parser checks the schema version, then the metadata, and last the
 * entrypoints, because these are compared with the targets just parsed. The metadata step is
 * exported by itself for themes that have no entrypoints. Texts come out trimmed, and lists keep
 * the order in which they were given.
 */
import { isFields, listOf, type Fields } from '#shared/fields.ts';
import {
  THEME_COLOR_MODES,
  THEME_TARGETS,
  type ThemeRecord,
  type ThemeTarget,
} from '#shared/appearance/theme-records.ts';

/** What a theme says about itself; the same in a package and in a single file. */
export type ThemeMetadata = Pick<
  ThemeRecord,
  'id' | 'name' | 'version' | 'contractVersion' | 'compatibleRootThemeIds' | 'author' | 'modes' | 'targets'
>;

/** The `theme.json` of a theme package. */
export interface ThemeManifest extends ThemeMetadata {
  readonly schemaVersion: 1;
  /** The style sheet of each target: a file that lies directly in the package. */
  readonly entrypoints: Readonly<Partial<Record<ThemeTarget, string>>>;
}

export interface ThemeIdRule {
  /** Ids of two words belong to the themes that come with MarroVek. */
  readonly allowReservedBuiltinId?: boolean;
}

/**
 * Measured before trimming, so surrounding spaces count.
 */
const MAX_TEXT_LENGTH = 200;
const ROOT_THEME_ID = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;
/**
 * Allows no slash and no leading dot, so `../a.css` and `sub/a.css` both fail and the file must
 * lie beside the manifest.
 */
const ENTRY_FILE_NAME = /^[A-Za-z0-9][A-Za-z0-9._-]*\.css$/;
/**
 * Three words or more: `local.ada.paper` passes, `default.neutral` has too few, and `local.user.`
 * fails because a word must follow each dot.
 */
const THEME_ID = /^[a-z][a-z0-9-]*(?:\.[a-z][a-z0-9-]*){2,}$/;
const BUILTIN_THEME_ID = /^[a-z][a-z0-9-]*\.[a-z][a-z0-9-]*$/;

/**
 * The rule only widens what is accepted: ids of three or more words pass with or without it.
 */
export function isThemeId(value: unknown, { allowReservedBuiltinId = false }: ThemeIdRule): value is string {
  if (typeof value !== 'string') return false;
  return THEME_ID.test(value) || (allowReservedBuiltinId && BUILTIN_THEME_ID.test(value));
}

/** Throws with the first rule that the value breaks. */
export function parseThemeManifest(value: unknown, idRule: ThemeIdRule = {}): ThemeManifest {
  if (!isFields(value)) throw new TypeError('Theme manifest must be an object.');
  if (value['schemaVersion'] !== 1) {
    throw new TypeError('Unsupported theme schema version; expected version 1.');
  }
  const metadata = parseThemeMetadata(value, idRule);
  const entrypoints = parseEntrypoints(value['entrypoints'], metadata.targets);
  return Object.freeze({ schemaVersion: 1, ...metadata, entrypoints });
}

export function parseThemeMetadata(value: Fields, idRule: ThemeIdRule): ThemeMetadata {
  // The id is trimmed before its form is tested, so ` local.ada.paper ` is accepted and stored
  // without the spaces.
  const id = requireText(value['id'], 'Theme id is required.');
  if (!isThemeId(id, idRule)) {
    throw new TypeError(
      'Theme id must be a reverse-domain identifier using lowercase letters, digits, dots, and hyphens.',
    );
  }
  // An absent author leaves no key in the record, but one that is present must be valid: `author:
  // null` throws.
  return {
    contractVersion: 1,
    id,
    name: requireText(value['name'], 'Theme name is required.'),
    version: requireText(value['version'], 'Theme version is required.'),
    ...('author' in value && {
      author: requireText(value['author'], 'Theme author must be a non-empty string.'),
    }),
    modes: requireNames(value['modes'], THEME_COLOR_MODES, 'Unsupported theme color mode'),
    targets: requireNames(value['targets'], THEME_TARGETS, 'Unsupported theme target'),
    compatibleRootThemeIds: parseRootThemeIds(value['compatibleRootThemeIds']),
  };
}

function requireText(value: unknown, message: string): string {
  if (typeof value !== 'string' || value.length > MAX_TEXT_LENGTH || value.trim() === '') {
    throw new TypeError(message);
  }
  return value.trim();
}

/**
 * Compares strictly, so `Light` does not pass for `light`. Repeats are refused, not merged;
 * `parseEntrypoints` relies on the targets being unique.
 */
function requireNames<Name extends string>(
  value: unknown,
  allowed: readonly Name[],
  complaint: string,
): readonly Name[] {
  if (!Array.isArray(value) || value.length === 0) {
    throw new TypeError(`${complaint}: at least one value is required.`);
  }
  const names = new Set<Name>();
  for (const element of value as readonly unknown[]) {
    const name = allowed.find((candidate) => candidate === element);
    if (name === undefined) throw new TypeError(`${complaint}: ${String(element)}.`);
    if (names.has(name)) throw new TypeError(`${complaint}: duplicate ${name}.`);
    names.add(name);
  }
  return Object.freeze([...names]);
}

function parseRootThemeIds(value: unknown): readonly string[] {
  // Only an absent value gets the default. An empty list is refused below.
  if (value === undefined) return Object.freeze(['default']);
  const ids = listOf(value);
  const valid = ids.filter((id) => typeof id === 'string' && ROOT_THEME_ID.test(id)) as string[];
  // A shorter `valid` means that some element was no proper id; a smaller set means a repeat.
  // `['a', 'a']` passes the first check with 2 and 2, and fails the second with 1 against 2.
  if (valid.length === 0 || valid.length !== ids.length || new Set(valid).size !== valid.length) {
    throw new TypeError('compatibleRootThemeIds must contain unique Root Theme ids.');
  }
  return Object.freeze(valid);
}

function parseEntrypoints(value: unknown, targets: readonly ThemeTarget[]): ThemeManifest['entrypoints'] {
  if (!isFields(value)) throw new TypeError('Theme entrypoints must be an object.');
  const entries = Object.entries(value);
  // Every key and file name is checked before the counts, so a misspelt target is named in the
  // error instead of being reported as a mismatch.
  for (const [key, fileName] of entries) {
    if (!(THEME_TARGETS as readonly string[]).includes(key)) {
      throw new TypeError(`Unsupported theme target: ${key}.`);
    }
    if (typeof fileName !== 'string' || !ENTRY_FILE_NAME.test(fileName)) {
      throw new TypeError('Theme entrypoint must be a direct relative CSS filename.');
    }
  }
  // Equal counts and every target present together prove an exact match, as the targets are
  // unique. With targets `csv` and `application` and an entrypoint for `csv` alone, 1 differs from
  // 2.
  if (entries.length !== targets.length || targets.some((target) => !Object.hasOwn(value, target))) {
    throw new TypeError('Theme targets and entrypoints must match.');
  }
  // Rebuilt from `targets`, so the keys follow that order and not the order in the manifest.
  return Object.freeze(Object.fromEntries(targets.map((target) => [target, value[target] as string])));
}
