import {
  FALLBACK_SUB_THEME_FIRST_PAINT,
  FALLBACK_SUB_THEME_ID,
  type ColorMode,
  type FirstPaint,
} from '#shared/appearance/sub-theme-first-paint.ts';
import type { PageMessageId } from '#localization/message-ids.ts';
import type { ThemeTarget } from '#shared/appearance/theme-records.ts';
import type { FileIconThemeId } from '../kit/file-icons/file-icon-model.ts';
import type { RootThemeSettingPolicy } from './appearance-policy.ts';
import type { SidebarNavigationLayoutId } from './sidebar-navigation-layout.ts';
import { getSubThemeVariant, type SubTheme } from './sub-theme.ts';

/** What the user asks for; "system" follows the operating system. */
export type ThemeMode = ColorMode | 'system';

/** An interface style: how the parts of the window are drawn, and which sub-themes can colour them. */
export interface RootTheme {
  readonly id: string;
  readonly labelKey: PageMessageId;
  readonly profile: { readonly family: string; readonly variant: string; readonly palette: string };
  readonly tokenSet: string;
  /** The variant of each part of the window. */
  readonly composition: {
    readonly shell: string;
    readonly titlebar: string;
    readonly navigation: string;
    readonly locationBar: string;
    readonly scrollbar: string;
    readonly iconPack: string;
  };
  readonly palette:
    | { readonly kind: 'fixed'; readonly mode: ColorMode }
    | { readonly kind: 'adaptive'; readonly modes: readonly ThemeMode[]; readonly fallbackMode: ThemeMode };
  readonly policies: {
    readonly themeMode: RootThemeSettingPolicy<ThemeMode>;
    readonly sidebarNavigationLayout: RootThemeSettingPolicy<SidebarNavigationLayoutId>;
    readonly fileIconTheme: RootThemeSettingPolicy<FileIconThemeId>;
  };
  /** The settings offer only sub-themes that cover all of these. */
  readonly allowedTargets: readonly ThemeTarget[];
  /** Used when the chosen sub-theme does not fit. */
  readonly defaultSubThemeIds: Readonly<Record<ColorMode, string>>;
  readonly firstPaint?: Readonly<Partial<Record<ColorMode, FirstPaint>>>;
  /** Earlier releases had colour presets under this root theme. */
  readonly hasLegacyPresets: boolean;
}

const DEFAULT_COMPOSITION: RootTheme['composition'] = {
  shell: 'default-shell-v1',
  titlebar: 'default-titlebar-v1',
  navigation: 'default-navigation-v1',
  locationBar: 'default-location-bar-v1',
  scrollbar: 'default-scrollbar-v1',
  iconPack: 'default-icons-v1',
};

/** A bar below the title bar in place of the one below the files. */
export const TOOLBAR_NAVIGATION_COMPOSITION = 'toolbar-navigation-v1';

/** A bar below the title bar that shows the open document's path. */
export const PATH_LOCATION_BAR_COMPOSITION = 'workspace-path-v1';

/** Scroll bars with arrows at their ends. */
export const CLASSIC_SCROLLBAR_COMPOSITION = 'classic-scrollbar-v1';

const EDITABLE = { mode: 'editable' } as const;

export const DEFAULT_ROOT_THEME_ID = 'default';

const DEFAULT_ROOT_THEME: RootTheme = {
  id: DEFAULT_ROOT_THEME_ID,
  labelKey: 'settings.appearance.interfaceStyle.default',
  profile: { family: 'default', variant: 'product', palette: 'adaptive' },
  tokenSet: 'default-tokens-v1',
  composition: DEFAULT_COMPOSITION,
  palette: { kind: 'adaptive', modes: ['light', 'dark', 'system'], fallbackMode: 'system' },
  policies: { themeMode: EDITABLE, sidebarNavigationLayout: EDITABLE, fileIconTheme: EDITABLE },
  allowedTargets: ['application', 'markdown', 'csv'],
  defaultSubThemeIds: { light: FALLBACK_SUB_THEME_ID, dark: FALLBACK_SUB_THEME_ID },
  hasLegacyPresets: true,
};

export const INTERFACE_STYLE_OPTIONS: readonly RootTheme[] = Object.freeze([
  DEFAULT_ROOT_THEME,
  {
    id: 'windows-xp',
    labelKey: 'settings.appearance.interfaceStyle.windows-xp',
    profile: { family: 'windows-xp', variant: 'luna', palette: 'blue' },
    tokenSet: 'windows-xp-tokens-v1',
    composition: {
      ...DEFAULT_COMPOSITION,
      titlebar: 'windows-xp-luna-titlebar-v1',
      navigation: TOOLBAR_NAVIGATION_COMPOSITION,
      locationBar: PATH_LOCATION_BAR_COMPOSITION,
      scrollbar: CLASSIC_SCROLLBAR_COMPOSITION,
    },
    palette: { kind: 'fixed', mode: 'light' },
    policies: {
      ...DEFAULT_ROOT_THEME.policies,
      themeMode: { mode: 'force', value: 'light', reasonKey: 'settings.appearance.theme.lightOnly' },
    },
    allowedTargets: ['markdown', 'csv'],
    defaultSubThemeIds: { light: 'windows-xp.luna-blue', dark: 'windows-xp.luna-blue' },
    firstPaint: { light: { background: '#ffffff', colorScheme: 'light' } },
    hasLegacyPresets: false,
  },
]);

export function parseThemeMode(value: unknown): ThemeMode {
  return value === 'light' || value === 'dark' ? value : 'system';
}

export function isRootThemeId(id: string): boolean {
  return INTERFACE_STYLE_OPTIONS.some((theme) => theme.id === id);
}

/** An id that names no root theme means the default one. */
export function getRootThemeDefinition(id: string): RootTheme {
  return INTERFACE_STYLE_OPTIONS.find((theme) => theme.id === id) ?? DEFAULT_ROOT_THEME;
}

/** The requested mode, or what the palette allows instead. The first-paint script does the same. */
export function resolveThemeModeFallback({ palette }: RootTheme, requested: ThemeMode): ThemeMode {
  if (palette.kind === 'fixed') return palette.mode;
  return palette.modes.includes(requested) ? requested : palette.fallbackMode;
}

export type SubThemeCompatibility = 'compatible' | 'mode-unsupported' | 'incompatible';

export function getSubThemeCompatibility(
  rootTheme: RootTheme,
  subTheme: SubTheme,
  colorMode: ColorMode,
): SubThemeCompatibility {
  if (!subTheme.compatibleRootThemeIds.includes(rootTheme.id)) return 'incompatible';
  return getSubThemeVariant(subTheme, colorMode) ? 'compatible' : 'mode-unsupported';
}

/** The colours of the window behind the page. The first-paint script does the same without this code. */
export function getFirstPaint(rootThemeId: string, subTheme: SubTheme, colorMode: ColorMode): FirstPaint {
  return (
    subTheme.firstPaint?.[colorMode] ??
    getRootThemeDefinition(rootThemeId).firstPaint?.[colorMode] ??
    FALLBACK_SUB_THEME_FIRST_PAINT[colorMode]
  );
}
