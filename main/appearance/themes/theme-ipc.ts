/*
 * Answers the theme requests of a page: listing, opening the folder, creating a theme and syncing
 * the native menu. The first three go to the theme service. The last treats its input as unchecked
 * and rebuilds it field by field, so the menu callback gets only known targets, well-formed ids
 * and bounded lists.
 */
import { themeBridge, type ThemeMenuState } from '#shared/appearance/theme-bridge.ts';
import type { Unchecked } from '#shared/bridge-member.ts';
import { fieldsOf, listOf } from '#shared/fields.ts';
import { FALLBACK_SUB_THEME_ID } from '#shared/appearance/sub-theme-first-paint.ts';
import { isSubThemeId, THEME_TARGETS, type ThemeTarget } from '#shared/appearance/theme-records.ts';
import { answerRequests } from '../../page-bridge.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { ThemeService } from './theme-service.ts';

const THEME_ID_MAX_LENGTH = 160;
const THEME_NAME_MAX_LENGTH = 100;
/**
 * Both input limits count entries before they are checked, so unusable ones take up places too.
 */
const THEME_MENU_TARGET_INPUT_LIMIT = 16;
const THEME_MENU_THEME_INPUT_LIMIT = 500;
const LEGACY_DEFAULT_SUB_THEME_ID = 'default';
const DEFAULT_REQUIRED_TARGETS: readonly ThemeTarget[] = Object.freeze(['application', 'markdown', 'csv']);

export function registerThemeIpcHandlers(
  ipc: TrustedIpcMain,
  themeService: ThemeService,
  onSyncNativeMenu: (state: ThemeMenuState) => void,
): void {
  answerRequests(ipc, themeBridge.themes, {
    async list(_, known) {
      const listing = await themeService.listThemes();
      // Null tells the page that the revision it already holds is current, which saves sending the
      // compiled CSS again.
      return listing.revision === known ? null : listing;
    },
    openDirectory: () => themeService.openDirectory(),
    create: () => themeService.createTheme(),
    syncNativeMenu(_, state) {
      onSyncNativeMenu(parseThemeMenuState(state));
      return { synced: true };
    },
  });
}

/** Takes what it can use of a request, and never refuses one. */
function parseThemeMenuState({ pack, requiredTargets, themes }: Unchecked<ThemeMenuState>): ThemeMenuState {
  // An empty array of required targets is a valid choice and stays empty; the defaults step in
  // only when the value is no array.
  return Object.freeze({
    pack: parseThemeId(pack) ?? FALLBACK_SUB_THEME_ID,
    requiredTargets: Array.isArray(requiredTargets)
      ? parseTargets(requiredTargets)
      : DEFAULT_REQUIRED_TARGETS,
    themes: parseThemes(themes),
  });
}

function parseThemes(values: unknown): ThemeMenuState['themes'] {
  const themesById = new Map<string, ThemeMenuState['themes'][number]>();
  for (const value of listOf(values).slice(0, THEME_MENU_THEME_INPUT_LIMIT)) {
    const theme = fieldsOf(value);
    const id = parseThemeId(theme['id']);
    // Cut first, then trimmed: 99 letters followed by " and so on" are cut to 100 characters, and
    // the space left at the end goes, leaving 99.
    const name =
      typeof theme['name'] === 'string' ? theme['name'].slice(0, THEME_NAME_MAX_LENGTH).trim() : '';
    const targets = parseTargets(theme['targets']);
    // The first theme with an id wins. As `default` has been mapped by now, it also collides with
    // the id that it stands for.
    if (id === null || name === '' || targets.length === 0 || themesById.has(id)) continue;
    themesById.set(id, Object.freeze({ id, name, targets }));
  }
  return Object.freeze([...themesById.values()]);
}

function parseTargets(values: unknown): readonly ThemeTarget[] {
  const named = listOf(values).slice(0, THEME_MENU_TARGET_INPUT_LIMIT);
  // An unknown value becomes an empty array, which `flatMap` drops. The set then removes repeats
  // and keeps the order of first mention.
  const known = named.flatMap((value) => THEME_TARGETS.find((target) => target === value) ?? []);
  return Object.freeze([...new Set(known)]);
}

function parseThemeId(value: unknown): string | null {
  // Must come before the check of form, since the old id is a single word.
  if (value === LEGACY_DEFAULT_SUB_THEME_ID) return FALLBACK_SUB_THEME_ID;
  return isSubThemeId(value) && value.length <= THEME_ID_MAX_LENGTH ? value : null;
}
