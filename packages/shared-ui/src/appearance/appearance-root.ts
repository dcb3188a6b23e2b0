import type { PulseGridPresetId } from '../controls/pulse-grid-sequence.ts';
import type { AppearanceState } from './appearance-state.ts';
import type { MarkdownPresentationPreference } from './markdown-presentation.ts';

/** What the chosen fonts and text sizes set on an element; those of the style sheets hold where nothing is set. */
export interface TypographyRootProps {
  readonly attributes: Readonly<Record<`data-${string}`, string | undefined>>;
  readonly style: Readonly<Record<`--${string}`, string | undefined>>;
}

interface AppearanceRootInput {
  readonly appearance: AppearanceState;
  readonly markdownPresentation: MarkdownPresentationPreference;
  readonly loadingAnimationPreset: PulseGridPresetId;
  /** A hand over what can be pressed. */
  readonly pointerCursors: boolean;
  readonly diffMarkers: string;
  readonly typography?: TypographyRootProps;
}

/** The look of a window in the form in which its root elements and its overlays carry it. */
export interface AppearanceRootValue extends Pick<
  AppearanceRootInput,
  'appearance' | 'markdownPresentation' | 'loadingAnimationPreset'
> {
  /** Changes with everything that changes what is drawn. */
  readonly revision: string;
  /** Attributes for an element that has an appearance of its own; the class `dark` comes on top. */
  readonly rootProps: Readonly<Record<`data-${string}`, string | undefined>> & {
    readonly style: TypographyRootProps['style'];
  };
}

const NO_TYPOGRAPHY: TypographyRootProps = { attributes: {}, style: {} };

export function createAppearanceRootValue({
  appearance,
  markdownPresentation,
  loadingAnimationPreset,
  pointerCursors,
  diffMarkers,
  typography = NO_TYPOGRAPHY,
}: AppearanceRootInput): AppearanceRootValue {
  const { rootThemeId, subTheme, themeMode, profile, tokenSet, composition } = appearance;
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
    'data-loading-animation-preset': loadingAnimationPreset,
    'data-pointer-cursors': String(pointerCursors),
    'data-diff-markers': diffMarkers,
    ...typography.attributes,
    style: Object.freeze({ ...typography.style }),
  });
  return Object.freeze({
    revision: JSON.stringify([appearance.appearanceRevision, markdownPresentation, rootProps]),
    appearance,
    markdownPresentation,
    loadingAnimationPreset,
    rootProps,
  });
}

/** For an element that no component draws. */
export function applyAppearanceRootValue(element: HTMLElement, value: AppearanceRootValue): void {
  const { style, ...attributes } = value.rootProps;
  element.classList.toggle('dark', value.appearance.effectiveColorMode === 'dark');
  for (const [name, text] of Object.entries(attributes)) {
    if (text === undefined) element.removeAttribute(name);
    else element.setAttribute(name, text);
  }
  for (const [name, text] of Object.entries(style)) element.style.setProperty(name, text ?? null);
}
