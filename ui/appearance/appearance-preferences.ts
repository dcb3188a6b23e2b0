/*
 * Builds one complete, frozen set of preferences from the stored record and the legacy choices.
 * The reader sorts a record by its version: the current one is normalized, an older one migrated,
 * and a newer or unreadable one set aside in favour of the legacy choices. Both paths bring their
 * fields into the same intermediate shape, which `createPreferences` turns into the result. The
 * source and the writable flag tell the store whether it may save over what it found.
 */
import { fieldsOf, isFields, parseFields, type Fields } from '#shared/fields.ts';
import type { ColorMode } from '#shared/appearance/sub-theme-first-paint.ts';
import {
  deriveLegacySubThemeIds,
  findPresetSubThemeId,
  type LegacyAppearancePreferences,
} from './legacy-appearance-preferences.ts';
import { parseMarkdownPresentation, type MarkdownPresentationPreference } from './markdown-presentation.ts';
import { getRootThemeDefinition, isRootThemeId, parseThemeMode, type ThemeMode } from './root-theme.ts';
import {
  normalizeSharedAppearancePreferences,
  type SharedAppearancePreferences,
} from './shared-appearance-preferences.ts';
import { parseStoredSubThemeId } from './sub-theme-catalog.ts';

/**
 * Raising this sends all records written so far through the migration, and makes releases with a
 * lower number treat new records as read-only.
 */
const SCHEMA_VERSION = 6;

/** Everything that the user has chosen about the look of MarroVek. */
export interface AppearancePreferences {
  readonly schemaVersion: typeof SCHEMA_VERSION;
  readonly activeRootThemeId: string;
  readonly shared: SharedAppearancePreferences;
  /** Also keeps the choices for root themes that this release does not know. */
  readonly byRootTheme: Readonly<Record<string, RootThemePreferences>>;
  readonly bySurface: { readonly markdown: MarkdownPresentationPreference };
}

interface RootThemePreferences {
  readonly requestedColorMode: ThemeMode;
  readonly requestedSubThemeIds: SubThemeIds;
}

interface StoredAppearance {
  readonly preferences: AppearancePreferences;
  /**
   * An unreadable record counts as `migrated` too, though nothing could be taken from it.
   */
  readonly source: 'legacy' | 'migrated' | 'future' | 'v6';
  /** False for a record of a later release, which must not be overwritten. */
  readonly writable: boolean;
}

type SubThemeIds = Readonly<Record<ColorMode, string>>;

/** Reads a record of any release and never throws. Missing or damaged fields take the `legacy` choices. */
export function readAppearancePreferences(
  text: string | null,
  legacy: LegacyAppearancePreferences,
): StoredAppearance {
  // An empty record lets every field fall back to the legacy choices. It is a function so that
  // this work is done only on the paths that need it.
  const untouched = () => normalizeAppearancePreferencesV6({}, legacy);
  if (!text) return { preferences: untouched(), source: 'legacy', writable: true };
  const record = parseFields(text);
  if (record === null) return { preferences: untouched(), source: 'migrated', writable: true };
  const { schemaVersion } = record;
  // Only a number can mark a later release: 7 stops here, while 5 or a missing version goes on to
  // the migration.
  if (typeof schemaVersion === 'number' && schemaVersion > SCHEMA_VERSION) {
    return { preferences: untouched(), source: 'future', writable: false };
  }
  return schemaVersion === SCHEMA_VERSION
    ? { preferences: normalizeAppearancePreferencesV6(record, legacy), source: 'v6', writable: true }
    : { preferences: migrateAppearancePreferences(record, legacy), source: 'migrated', writable: true };
}

function normalizeAppearancePreferencesV6(
  record: Fields,
  legacy: LegacyAppearancePreferences,
): AppearancePreferences {
  const subThemeIds = deriveLegacySubThemeIds(legacy);
  return createPreferences(record, legacy, {
    rootThemeId: firstString(record['activeRootThemeId']) ?? legacy.activeStyle,
    unlessStored: { requestedColorMode: legacy.themeMode, requestedSubThemeIds: subThemeIds },
    byRootTheme: fieldsOf(record['byRootTheme']),
    shared: normalizeSharedAppearancePreferences(fieldsOf(record['shared']), legacy.shared),
  });
}

/** Older records had other names for some fields, and the oldest had no sections. */
function migrateAppearancePreferences(
  record: Fields,
  legacy: LegacyAppearancePreferences,
): AppearancePreferences {
  // Without a `shared` section the record itself serves as one, since its fields lie at the top
  // level.
  const shared = isFields(record['shared']) ? record['shared'] : record;
  const { themeMode, lightThemePreset, darkThemePreset, textSize } = shared;
  // Keeps a preset only if it exists for that colour mode; otherwise the legacy preset stands, so
  // a damaged name in the record cannot displace a good choice.
  const known = (colorMode: ColorMode, preset: unknown, fallback: unknown) =>
    findPresetSubThemeId(colorMode, preset) === null ? fallback : preset;
  const subThemeIds = deriveLegacySubThemeIds({
    ...legacy,
    lightThemePreset: known('light', lightThemePreset, legacy.lightThemePreset),
    darkThemePreset: known('dark', darkThemePreset, legacy.darkThemePreset),
  });
  // Where a field has two names, the newer wins: `byStyle` counts only if `byRootTheme` is no
  // object, and the spread of `shared` comes after `navigationLayout` so that a stored
  // `sidebarNavigationLayout` overrides it.
  return createPreferences(record, legacy, {
    rootThemeId:
      firstString(record['activeRootThemeId'], record['activeStyle'], record['style']) ?? legacy.activeStyle,
    unlessStored: {
      requestedColorMode: typeof themeMode === 'string' ? parseThemeMode(themeMode) : legacy.themeMode,
      requestedSubThemeIds: subThemeIds,
    },
    byRootTheme: fieldsOf(isFields(record['byRootTheme']) ? record['byRootTheme'] : record['byStyle']),
    shared: normalizeSharedAppearancePreferences(
      { sidebarNavigationLayout: record['navigationLayout'], ...shared },
      legacy.shared,
      textSize,
    ),
  });
}

/**
 * What the current and the migrated path have in common once their field names are settled.
 */
interface StoredChoices {
  readonly rootThemeId: string;
  /** Of a root theme for which nothing is stored. */
  readonly unlessStored: RootThemePreferences;
  /**
   * Still as stored; its entries are checked one by one later.
   */
  readonly byRootTheme: Fields;
  readonly shared: SharedAppearancePreferences;
}

function createPreferences(
  { bySurface }: Fields,
  legacy: LegacyAppearancePreferences,
  { rootThemeId, unlessStored, byRootTheme, shared }: StoredChoices,
): AppearancePreferences {
  // Resolve the name first, because it becomes a key below: an unknown `gone` turns into `default`
  // and must not get an entry of its own.
  const activeRootThemeId = getRootThemeDefinition(rootThemeId).id;
  const { markdown } = fieldsOf(bySurface);
  return Object.freeze({
    schemaVersion: SCHEMA_VERSION,
    activeRootThemeId,
    shared,
    byRootTheme: Object.freeze({
      [activeRootThemeId]: unlessStored,
      ...normalizeRootThemeAppearanceEntries(byRootTheme, unlessStored),
    }),
    bySurface: Object.freeze({
      markdown: isFields(markdown) ? parseMarkdownPresentation(markdown) : legacy.markdownPresentation,
    }),
  });
}

function normalizeRootThemeAppearanceEntries(
  stored: Fields,
  fallback: RootThemePreferences,
): Record<string, RootThemePreferences> {
  const entries = Object.entries(stored).flatMap(([id, value]): [string, RootThemePreferences][] => {
    // Drops just the damaged entry; the other themes keep their choices.
    if (!isFields(value)) return [];
    const { requestedColorMode, requestedSubThemeIds, requestedSubThemeId, subThemeId } = value;
    // A theme known here brings its own default sub-themes. For an unknown one there are none to
    // ask for, so the legacy ids have to do.
    const fallbackIds = isRootThemeId(id)
      ? getRootThemeDefinition(id).defaultSubThemeIds
      : fallback.requestedSubThemeIds;
    const { light, dark } = fieldsOf(requestedSubThemeIds);
    // One id for both colour modes, used where the mode has none of its own. With `default.github`
    // here and only dark stored as `default.warm`, light becomes GitHub and dark stays warm.
    const both = parseStoredSubThemeId(requestedSubThemeId) ?? parseStoredSubThemeId(subThemeId);
    const preferences: RootThemePreferences = {
      requestedColorMode:
        typeof requestedColorMode === 'string'
          ? parseThemeMode(requestedColorMode)
          : fallback.requestedColorMode,
      requestedSubThemeIds: {
        light: parseStoredSubThemeId(light) ?? both ?? fallbackIds.light,
        dark: parseStoredSubThemeId(dark) ?? both ?? fallbackIds.dark,
      },
    };
    return [[id, preferences]];
  });
  return Object.fromEntries(entries);
}

function firstString(...values: readonly unknown[]): string | undefined {
  // Checks the type only, not whether a theme of that name exists; `createPreferences` settles
  // that.
  return values.find((value) => typeof value === 'string');
}
