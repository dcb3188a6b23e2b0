import type { Wire } from '#runtime/port.ts';
import {
  THEME_CREATE_CHANNEL,
  THEME_LIST_CHANNEL,
  THEME_OPEN_DIRECTORY_CHANNEL,
  THEME_SYNC_NATIVE_MENU_CHANNEL,
} from '#shared/appearance/appearance-channels.ts';
import type { ThemeMenuState } from '#shared/appearance/theme-bridge.ts';
import { fieldsOf } from '#shared/fields.ts';
import { FALLBACK_SUB_THEME_ID } from '#shared/appearance/sub-theme-first-paint.ts';
import { isSubThemeId, THEME_TARGETS, type ThemeTarget } from '#shared/appearance/theme-records.ts';
import type { ThemeService } from './theme-service.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';

const THEME_ID_MAX_LENGTH = 160;
const THEME_NAME_MAX_LENGTH = 100;
const THEME_MENU_TARGET_INPUT_LIMIT = 16;
const THEME_MENU_THEME_INPUT_LIMIT = 500;
const LEGACY_DEFAULT_SUB_THEME_ID = 'default';
const DEFAULT_REQUIRED_TARGETS: readonly ThemeTarget[] = Object.freeze(['application', 'markdown', 'csv']);

export function registerThemeIpcHandlers(
  ipc: TrustedIpcMain,
  themeService: ThemeService,
  onSyncNativeMenu: (state: ThemeMenuState) => void = () => {},
): void {
  ipc.handle(THEME_LIST_CHANNEL, async () => (await themeService.listThemes()) as unknown as Wire);
  ipc.handle(THEME_OPEN_DIRECTORY_CHANNEL, () => themeService.openDirectory());
  ipc.handle(THEME_CREATE_CHANNEL, () => themeService.createTheme());
  ipc.handle(THEME_SYNC_NATIVE_MENU_CHANNEL, (_event, request) => {
    onSyncNativeMenu(parseThemeMenuState(request));
    return { synced: true };
  });
}

/** Takes what it can use of a request, and never refuses one. */
function parseThemeMenuState(request: Wire): ThemeMenuState {
  const { pack, requiredTargets, themes } = fieldsOf(request);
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
  for (const value of Array.isArray(values) ? values.slice(0, THEME_MENU_THEME_INPUT_LIMIT) : []) {
    const theme = fieldsOf(value);
    const id = parseThemeId(theme['id']);
    const name =
      typeof theme['name'] === 'string' ? theme['name'].slice(0, THEME_NAME_MAX_LENGTH).trim() : '';
    const targets = parseTargets(theme['targets']);
    if (id === null || name === '' || targets.length === 0 || themesById.has(id)) continue;
    themesById.set(id, Object.freeze({ id, name, targets }));
  }
  return Object.freeze([...themesById.values()]);
}

function parseTargets(values: unknown): readonly ThemeTarget[] {
  const named: readonly unknown[] = Array.isArray(values)
    ? values.slice(0, THEME_MENU_TARGET_INPUT_LIMIT)
    : [];
  const known = named.flatMap((value) => THEME_TARGETS.find((target) => target === value) ?? []);
  return Object.freeze([...new Set(known)]);
}

function parseThemeId(value: unknown): string | null {
  if (value === LEGACY_DEFAULT_SUB_THEME_ID) return FALLBACK_SUB_THEME_ID;
  return isSubThemeId(value) && value.length <= THEME_ID_MAX_LENGTH ? value : null;
}
