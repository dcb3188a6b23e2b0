import type { PulseGridPresetId } from '../kit/controls/pulse-grid-sequence.ts';
import type { AppearanceState } from './appearance-state.ts';
import type { MarkdownPresentationPreference } from './markdown-presentation.ts';
import { buildTypographyRootProps, type ResolvedTypography } from './typography/resolve-typography.ts';

/** Fonts and text sizes as attributes and custom properties. */
export interface TypographyRootProps {
  readonly attributes: Readonly<Record<`data-${string}`, string | undefined>>;
  readonly style: Readonly<Record<`--${string}`, string | undefined>>;
}

interface AppearanceRootInput {
  readonly appearance: AppearanceState;
  readonly markdownPresentation: MarkdownPresentationPreference;
  readonly loadingAnimationPreset: PulseGridPresetId;
  /** Show a hand as cursor over links and tabs. */
  readonly pointerCursors: boolean;
  readonly diffMarkers: string;
  readonly typography: ResolvedTypography;
}

/** The look of a window, with the attributes that its root elements and its overlays need. */
export interface AppearanceRootValue extends Pick<
  AppearanceRootInput,
  'appearance' | 'typography' | 'markdownPresentation' | 'loadingAnimationPreset'
> {
  /** The font of documents, and who has chosen it. */
  readonly markdownContentFont: ResolvedTypography['editorContentDecision'];
  /** Changes whenever anything about the look changes. */
  readonly revision: string;
  /** For an appearance root; in dark mode it also needs the class `dark`. */
  readonly rootProps: Readonly<Record<`data-${string}`, string | undefined>> & {
    readonly style: TypographyRootProps['style'];
  };
}

export function createAppearanceRootValue({
  appearance,
  markdownPresentation,
  loadingAnimationPreset,
  pointerCursors,
  diffMarkers,
  typography,
}: AppearanceRootInput): AppearanceRootValue {
  const { rootThemeId, subTheme, themeMode, profile, tokenSet, composition } = appearance;
  const { attributes, style } = buildTypographyRootProps(typography);
  const rootProps = Object.freeze({
    'data-mv-appearance-root': 'true',
    'data-root-theme-id': rootThemeId,
    'data-sub-theme-id': subTheme.id,
    'data-theme-mode': themeMode,
    'data-interface-style': rootThemeId,
    'data-interface-style-family': profile.family,
    'data-interface-style-variant': profile.variant,
    'data-interface-style-palette': profile.palette,
    'data-appearance-token-set': tokenSet,
    'data-shell-composition': composition.shell,
    'data-titlebar-composition': composition.titlebar,
    'data-navigation-composition': composition.navigation,
    'data-location-bar-composition': composition.locationBar,
    'data-scrollbar-composition': composition.scrollbar,
    'data-icon-pack': composition.iconPack,
    'data-light-theme-preset': subTheme.legacyPresets?.light,
    'data-dark-theme-preset': subTheme.legacyPresets?.dark,
    'data-loading-animation-preset': loadingAnimationPreset,
    'data-pointer-cursors': String(pointerCursors),
    'data-diff-markers': diffMarkers,
    ...attributes,
    style: Object.freeze(style),
  });
  return Object.freeze({
    revision: JSON.stringify([appearance.appearanceRevision, markdownPresentation, rootProps]),
    appearance,
    typography,
    markdownPresentation,
    markdownContentFont: typography.editorContentDecision,
    loadingAnimationPreset,
    rootProps,
  });
}

/** For an element that React does not render. */
export function applyAppearanceRootValue(element: HTMLElement, value: AppearanceRootValue): void {
  const { style, ...attributes } = value.rootProps;
  element.classList.toggle('dark', value.appearance.effectiveColorMode === 'dark');
  applyRootProps(element, { attributes, style });
}

/**
 * The fonts and text sizes alone.
 *
 * @public for pages in frames, which have a root element of their own
 */
export function applyTypographyToElement(element: HTMLElement, typography: ResolvedTypography): void {
  applyRootProps(element, buildTypographyRootProps(typography));
}

function applyRootProps(element: HTMLElement, { attributes, style }: TypographyRootProps): void {
  for (const [name, text] of Object.entries(attributes)) {
    if (text === undefined) element.removeAttribute(name);
    else element.setAttribute(name, text);
  }
  for (const [name, text] of Object.entries(style)) element.style.setProperty(name, text ?? null);
}
