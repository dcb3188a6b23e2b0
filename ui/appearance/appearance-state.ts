/*
 * Works out the look to show from what was asked for, what the root theme's policies allow and
 * which sub-themes the catalog holds. The order matters: the theme mode gives the effective colour
 * mode, that picks the requested sub-theme id, and the sub-theme found gives the variant whose key
 * ends the revision. A sub-theme that does not fit is replaced by the default, and the decision
 * and diagnostics returned beside it say why. The one thing remembered here between calls is a
 * cache of variant keys.
 */
import type { ColorMode } from '#shared/appearance/sub-theme-first-paint.ts';
import type { FileIconThemeId } from '../kit/file-icons/file-icon-model.ts';
import { resolveAppearancePolicyDecision, type AppearancePolicyDecision } from './appearance-policy.ts';
import {
  getRootThemeDefinition,
  getSubThemeCompatibility,
  resolveThemeModeFallback,
  type RootTheme,
  type ThemeMode,
} from './root-theme.ts';
import { SIDEBAR_NAVIGATION_LAYOUTS, type SidebarNavigationLayoutId } from './sidebar-navigation-layout.ts';
import { BUILTIN_SUB_THEME_CATALOG, type SubThemeCatalog } from './sub-theme-catalog.ts';
import { getSubThemeVariant, type SubTheme, type SubThemeVariant } from './sub-theme.ts';

interface AppearanceRequest {
  /** The root theme. */
  readonly interfaceStyle: string;
  readonly themeMode: ThemeMode;
  /**
   * Used only when the mode comes out as `system`; if it is absent, `system` means light.
   */
  readonly systemColorMode?: ColorMode;
  readonly subThemeCatalog?: SubThemeCatalog;
  /**
   * Only the id for the effective colour mode is looked at; without this field the root theme's
   * default counts as the request.
   */
  readonly requestedSubThemeIds?: Readonly<Record<ColorMode, string>>;
  readonly sidebarNavigationLayout: SidebarNavigationLayoutId;
  readonly fileIconTheme: FileIconThemeId;
}

/** Why another sub-theme is shown than the one that was asked for. */
interface AppearanceDiagnostic {
  readonly code: 'sub-theme-missing' | 'sub-theme-mode-unsupported' | 'sub-theme-incompatible';
  readonly requestedSubThemeId: string;
  readonly effectiveSubThemeId: string;
}

/** The look of a window, after the choices have been checked against what the root theme allows. */
export interface AppearanceState extends Pick<RootTheme, 'profile' | 'tokenSet' | 'composition'> {
  readonly rootThemeId: string;
  readonly interfaceStyle: string;
  readonly subTheme: SubTheme;
  readonly subThemeId: string;
  /** What the user asked for. */
  readonly requestedColorMode: ThemeMode;
  /**
   * What the policy made of the request. It can still be `system`, which `effectiveColorMode`
   * cannot.
   */
  readonly themeMode: ThemeMode;
  readonly effectiveColorMode: ColorMode;
  /** The name that earlier releases gave to these colours. */
  readonly legacyThemePreset: string;
  /** Changes with everything that a theme changes. */
  readonly appearanceRevision: string;
  /**
   * Empty when the requested sub-theme is shown, otherwise a single entry. A changed theme mode
   * shows up in `decisions` alone.
   */
  readonly diagnostics: readonly AppearanceDiagnostic[];
  readonly decisions: {
    readonly subTheme: AppearancePolicyDecision<string>;
    readonly themeMode: AppearancePolicyDecision<ThemeMode>;
    readonly sidebarNavigationLayout: AppearancePolicyDecision<SidebarNavigationLayoutId>;
    readonly fileIconTheme: AppearancePolicyDecision<FileIconThemeId>;
  };
  readonly sidebarNavigationLayout: SidebarNavigationLayoutId;
  readonly sidebarNavigationPlacement: string;
  readonly sidebarNavigationOrientation: string;
  readonly fileIconTheme: FileIconThemeId;
}

export function resolveAppearanceState(request: AppearanceRequest): AppearanceState {
  const rootTheme = getRootThemeDefinition(request.interfaceStyle);
  const { id: rootThemeId, profile, tokenSet, composition, policies } = rootTheme;
  // Has to come first, since the sub-theme depends on the mode. Under `windows-xp` a wish for dark
  // becomes light, so the light sub-theme id is the one looked up below.
  const themeMode = resolveAppearancePolicyDecision(
    request.themeMode,
    policies.themeMode,
    resolveThemeModeFallback(rootTheme, request.themeMode),
  );
  const effectiveColorMode =
    themeMode.effectiveValue === 'system' ? (request.systemColorMode ?? 'light') : themeMode.effectiveValue;
  // A request without ids asks for the default itself and gets no diagnostic; an id that does not
  // fit ends at the same default, but with one.
  const selection = resolveSubThemeSelection({
    catalog: request.subThemeCatalog ?? BUILTIN_SUB_THEME_CATALOG,
    rootTheme,
    effectiveColorMode,
    requestedSubThemeId:
      request.requestedSubThemeIds?.[effectiveColorMode] ?? rootTheme.defaultSubThemeIds[effectiveColorMode],
  });
  const { subTheme } = selection;
  // The wish is passed as the fallback as well, because the policy function returns the fallback,
  // not the wish, for an `editable` setting. Any other fallback would override the user's choice
  // there. The file icons below work the same way.
  const sidebarNavigationLayout = resolveAppearancePolicyDecision(
    request.sidebarNavigationLayout,
    policies.sidebarNavigationLayout,
    request.sidebarNavigationLayout,
  );
  const fileIconTheme = resolveAppearancePolicyDecision(
    request.fileIconTheme,
    policies.fileIconTheme,
    request.fileIconTheme,
  );
  const navigation = SIDEBAR_NAVIGATION_LAYOUTS[sidebarNavigationLayout.effectiveValue];
  // The ids in the revision stay the same when a theme's style sheet is edited; this key is what
  // makes the revision change then.
  const variantKey = variantKeyOf(getSubThemeVariant(subTheme, effectiveColorMode));
  return Object.freeze({
    rootThemeId,
    interfaceStyle: rootThemeId,
    profile,
    tokenSet,
    composition,
    subTheme,
    subThemeId: subTheme.id,
    requestedColorMode: request.themeMode,
    themeMode: themeMode.effectiveValue,
    effectiveColorMode,
    legacyThemePreset:
      subTheme.legacyPresets?.[effectiveColorMode] ??
      (effectiveColorMode === 'light' ? 'neutral' : 'default'),
    appearanceRevision: [rootThemeId, subTheme.id, effectiveColorMode, variantKey].join(':'),
    diagnostics: selection.diagnostics,
    decisions: Object.freeze({
      subTheme: selection.decision,
      themeMode,
      sidebarNavigationLayout,
      fileIconTheme,
    }),
    sidebarNavigationLayout: sidebarNavigationLayout.effectiveValue,
    sidebarNavigationPlacement: navigation.placement,
    sidebarNavigationOrientation: navigation.orientation,
    fileIconTheme: fileIconTheme.effectiveValue,
  });
}

/** The requested sub-theme, or the root theme's default when it does not fit. */
function resolveSubThemeSelection({
  catalog,
  rootTheme,
  effectiveColorMode,
  requestedSubThemeId,
}: {
  readonly catalog: SubThemeCatalog;
  readonly rootTheme: RootTheme;
  readonly effectiveColorMode: ColorMode;
  readonly requestedSubThemeId: string;
}): {
  readonly subTheme: SubTheme;
  readonly decision: AppearancePolicyDecision<string>;
  readonly diagnostics: readonly AppearanceDiagnostic[];
} {
  // `fit` serves as the tag of a union: once it is `compatible`, the type checker knows that
  // `subTheme` is not null.
  const find = (id: string) => {
    const subTheme = catalog.subThemes.find((theme) => theme.id === id);
    return subTheme
      ? { subTheme, fit: getSubThemeCompatibility(rootTheme, subTheme, effectiveColorMode) }
      : { subTheme: null, fit: 'missing' as const };
  };
  // Checked on each call, even when the requested sub-theme fits, so a root theme without a usable
  // default fails at once and not only when the fallback is needed.
  const fallback = find(rootTheme.defaultSubThemeIds[effectiveColorMode]);
  if (fallback.fit !== 'compatible') {
    throw new Error(`Root Theme ${rootTheme.id} has no compatible default Sub Theme.`);
  }
  const requested = find(requestedSubThemeId);
  if (requested.fit === 'compatible') {
    return {
      subTheme: requested.subTheme,
      decision: resolveAppearancePolicyDecision(
        requestedSubThemeId,
        { mode: 'editable' },
        requestedSubThemeId,
      ),
      diagnostics: Object.freeze([]),
    };
  }
  // A light-only theme asked for in dark has the fit `mode-unsupported`, which gives
  // `sub-theme-mode-unsupported`. The same code ends the `reasonKey`, so a new kind of misfit also
  // needs a diagnostic code and a text under that key.
  const code = `sub-theme-${requested.fit}` as const;
  const effectiveSubThemeId = fallback.subTheme.id;
  return {
    subTheme: fallback.subTheme,
    decision: Object.freeze({
      requestedValue: requestedSubThemeId,
      effectiveValue: effectiveSubThemeId,
      status: 'constrained',
      source: 'style',
      reasonKey: `settings.appearance.subTheme.${code}`,
    }),
    diagnostics: Object.freeze([Object.freeze({ code, requestedSubThemeId, effectiveSubThemeId })]),
  };
}

/**
 * Keyed by object identity, so the `compiledCss` of a variant must not be changed in place: the
 * old key would still be returned. Weak keys let unused variants be collected.
 */
const variantKeys = new WeakMap<SubThemeVariant, string>();

/** Depends only on the style sheets, so that reading an unchanged theme again changes nothing. */
function variantKeyOf(variant: SubThemeVariant | null): string {
  // The revision then ends with a colon and nothing after it.
  if (variant === null) return '';
  let key = variantKeys.get(variant);
  if (key === undefined) {
    const text = JSON.stringify(variant.compiledCss);
    let hash = 0;
    for (let index = 0; index < text.length; index += 1) {
      // `Math.imul` and `| 0` keep the value within 32 bits, where plain multiplication would lose
      // low digits on long text. The text `ab` gives 97, then 97 * 31 + 98 = 3105.
      hash = (Math.imul(hash, 31) + text.charCodeAt(index)) | 0;
    }
    // `>>> 0` reads the bits as unsigned, so the key has no minus sign; 3105 becomes `2e9`.
    key = (hash >>> 0).toString(36);
    variantKeys.set(variant, key);
  }
  return key;
}
