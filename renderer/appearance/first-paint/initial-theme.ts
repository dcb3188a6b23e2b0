/*
 * Settles style, colour mode, sub-theme and colours from local storage and two global objects,
 * then writes them to the root element and tells the desktop window. It runs once, on loading. The
 * steps build on each other: the style limits the modes, the mode picks the sub-theme, and the
 * sub-theme picks the colours. Writing starts after the last choice, so a failure on the way
 * leaves the page untouched.
 */
import { parseFields } from '#shared/fields.ts';
import type { ColorMode } from '#shared/appearance/sub-theme-first-paint.ts';
import type { ThemeMode } from '#ui/appearance/root-theme.ts';
import type { InterfaceStyle, InterfaceStyleManifest, SubThemeBootstrap } from './first-paint-globals.ts';

/** The part of the stored appearance that decides the first colours; any of it may be missing or damaged. */
interface StoredAppearance {
  readonly schemaVersion?: unknown;
  readonly activeRootThemeId?: string;
  readonly byRootTheme?: Readonly<Record<string, StoredRootTheme | undefined>>;
}
interface StoredRootTheme {
  readonly requestedColorMode?: ThemeMode;
  readonly requestedSubThemeIds?: Readonly<Partial<Record<ColorMode, string>>>;
}

/**
 * A record of another version, or of none, is ignored as a whole, and the separate older entries
 * are read instead.
 */
const READABLE_VERSIONS: readonly unknown[] = [4, 5, 6];

// A classic script that runs before the page is drawn: the window must not flash in colours the user has not chosen.
try {
  paintFirst(globalThis.__MARROVEK_INTERFACE_STYLE_MANIFEST__, globalThis.__MARROVEK_SUB_THEME_BOOTSTRAP__);
} catch {
  // The window keeps its background until the page itself has settled the appearance.
}

function paintFirst(manifest: InterfaceStyleManifest, bootstrap: SubThemeBootstrap): void {
  const findStyle = (id: string | null | undefined) => manifest.styles.find((style) => style.id === id);
  const defaultStyle = findStyle(manifest.defaultStyle);
  if (!defaultStyle) return;
  const text = localStorage.getItem(manifest.storage.appearancePreferences);
  const record = parseFields(text) as StoredAppearance | null;
  const stored = READABLE_VERSIONS.includes(record?.schemaVersion) ? record : null;
  // A readable record is not mixed with the old entry here: if it names no style, the default is
  // taken.
  const styleId = stored ? stored.activeRootThemeId : localStorage.getItem(manifest.storage.interfaceStyle);
  const style = findStyle(styleId) ?? defaultStyle;
  const preferences = stored?.byRootTheme?.[style.id];

  // Unlike the style, a mode missing from the record is still looked up in the old entry.
  const themeMode = allowedMode(
    style.palette,
    preferences?.requestedColorMode ?? localStorage.getItem(manifest.storage.themeMode),
  );
  const colorMode = themeMode === 'system' ? systemColorMode() : themeMode;
  // From the most specific to the most general: the choice for this mode, an old preset, the
  // style's default, the common fallback. The id is not checked, so a user's own theme such as
  // local.ada.paper is kept although its colours are unknown here.
  const subThemeId =
    preferences?.requestedSubThemeIds?.[colorMode] ??
    resolveLegacySubThemeId(manifest, bootstrap, colorMode) ??
    style.subThemes.defaultSubThemeIds[colorMode] ??
    bootstrap.fallbackSubThemeId;
  // An unknown sub-theme takes the colours of its style, or else the general ones for the mode, so
  // the background is still light or dark as chosen.
  const { background, colorScheme } =
    bootstrap.firstPaintById[subThemeId]?.[colorMode] ??
    style.firstPaint?.[colorMode] ??
    bootstrap.fallbackFirstPaint[colorMode];

  const root = document.documentElement;
  Object.assign(root.dataset, {
    interfaceStyle: style.id,
    interfaceStyleFamily: style.profile?.family ?? style.id,
    interfaceStyleVariant: style.profile?.variant ?? 'product',
    interfaceStylePalette: style.profile?.palette ?? 'adaptive',
    initialTheme: colorMode,
    initialSubThemeId: subThemeId,
  });
  root.style.setProperty('--initial-shell-background', background);
  root.style.setProperty('--initial-shell-color-scheme', colorScheme);
  // Outside the desktop app the bridge may be absent, and the call is skipped. The source stays
  // system where that was chosen, though the background is already that of the current mode.
  globalThis.marrovekDesktop?.setWindowBackground({
    background,
    themeSource: themeMode === 'system' ? 'system' : colorScheme,
  });
}

/**
 * A fixed palette overrules the request: windows-xp stays light on a dark system. Otherwise an
 * unknown or missing mode gives the palette's fallback.
 */
function allowedMode(palette: InterfaceStyle['palette'], requested: string | null): ThemeMode {
  if (palette.kind === 'fixed') return palette.mode;
  return palette.modes.find((mode) => mode === requested) ?? palette.fallbackMode;
}

function systemColorMode(): ColorMode {
  return matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
}

/** Early releases stored the name of a colour preset instead of a sub-theme. */
function resolveLegacySubThemeId(
  { storage }: InterfaceStyleManifest,
  { legacyPresetSubThemeIds }: SubThemeBootstrap,
  colorMode: ColorMode,
): string | null {
  const preset =
    colorMode === 'dark'
      ? localStorage.getItem(storage.darkThemePreset)
      : (localStorage.getItem(storage.lightThemePreset) ?? localStorage.getItem(storage.legacyThemePreset));
  // Stored text may be anything, so only own keys count; a name like constructor would otherwise
  // find an inherited member. Null lets the caller go on to the style's default.
  const subThemeIds = legacyPresetSubThemeIds[colorMode];
  return preset !== null && Object.hasOwn(subThemeIds, preset) ? (subThemeIds[preset] ?? null) : null;
}
