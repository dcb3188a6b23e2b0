import { parseFields } from '#shared/fields.ts';
import type { ColorMode } from '#shared/appearance/sub-theme-first-paint.ts';
import {
  isSubThemeId,
  LEGACY_CUSTOM_THEME_ID,
  type ThemeDiagnostic,
  type ThemeListing,
  type ThemeTarget,
} from '#shared/appearance/theme-records.ts';
import { hasEndlessPicture } from '../core/endless-picture.ts';
import { BUILTIN_SUB_THEMES } from './builtin-sub-themes.ts';
import { createSubTheme, getSubThemeVariant, type SubTheme } from './sub-theme.ts';

/** All themes that can be shown: those that come with MarroVek, then the user's. */
export interface SubThemeCatalog {
  readonly subThemes: readonly SubTheme[];
  readonly diagnostics: readonly ThemeDiagnostic[];
}

/** Ids that earlier releases have stored. */
const SUB_THEME_ID_ALIASES: Readonly<Record<string, string>> = Object.freeze({
  default: 'default.neutral',
  'builtin.markdown.newsprint': 'default.newspaper',
  'builtin.markdown.newspaper': 'default.newspaper',
  'builtin.pack.newsprint': 'default.newspaper',
  'builtin.pack.github': 'default.github',
  'builtin.pack.newspaper': 'default.newspaper',
});

export const BUILTIN_SUB_THEME_CATALOG: SubThemeCatalog = Object.freeze({
  subThemes: BUILTIN_SUB_THEMES,
  diagnostics: Object.freeze([]),
});

/**
 * Adds the user's themes. A theme whose id is taken becomes a diagnostic, and so does one with a picture that would stop
 * the window: as each start shows it again, nobody could choose another one.
 */
export function mergeSubThemeCatalog({ themes, diagnostics }: ThemeListing): SubThemeCatalog {
  const subThemes = new Map(BUILTIN_SUB_THEMES.map((theme) => [theme.id, theme]));
  const allDiagnostics = [...diagnostics];
  const refuse = (source: string, message: string) =>
    void allDiagnostics.push(Object.freeze({ source, message }));
  for (const theme of themes) {
    const id = resolveSubThemeIdAlias(theme.id);
    if (id === LEGACY_CUSTOM_THEME_ID) continue;
    if (subThemes.has(id)) {
      refuse(theme.name, `Sub Theme id conflicts with a built-in variant: ${id}.`);
    } else if (Object.values(theme.compiledCss).some(hasEndlessPicture)) {
      refuse(theme.name, 'The parts of an SVG picture refer to each other too often.');
    } else {
      subThemes.set(id, createSubTheme({ ...theme, id }));
    }
  }
  return Object.freeze({
    subThemes: Object.freeze([...subThemes.values()]),
    diagnostics: Object.freeze(allDiagnostics),
  });
}

/** The sub-themes that fit a root theme. With a colour mode of null, any mode will do. */
export function listSelectableSubThemes(
  { subThemes }: SubThemeCatalog,
  rootThemeId: string,
  colorMode: ColorMode | null,
  requiredTargets: readonly ThemeTarget[],
): readonly SubTheme[] {
  return subThemes.filter(
    (theme) =>
      theme.compatibleRootThemeIds.includes(rootThemeId) &&
      (colorMode === null || getSubThemeVariant(theme, colorMode) !== null) &&
      requiredTargets.every((target) => theme.targets.includes(target)),
  );
}

/** The present id for a stored one of any release; null when it is no valid id. */
export function parseStoredSubThemeId(value: unknown): string | null {
  const id = typeof value === 'string' ? resolveSubThemeIdAlias(value) : null;
  return isSubThemeId(id) ? id : null;
}

/** Reads the choice of early releases, some of which stored one theme per target. */
export function readPersistedSubThemeSelection(text: string | null): string | null {
  const { version, application, markdown, csv, pack } = parseFields(text) ?? {};
  const ids = (version === 1 ? [application, markdown, csv] : [pack]).map(parseStoredSubThemeId);
  const [id = null] = ids;
  return id !== LEGACY_CUSTOM_THEME_ID && ids.every((other) => other === id) ? id : null;
}

function resolveSubThemeIdAlias(id: string): string {
  return Object.hasOwn(SUB_THEME_ID_ALIASES, id) ? SUB_THEME_ID_ALIASES[id]! : id;
}
