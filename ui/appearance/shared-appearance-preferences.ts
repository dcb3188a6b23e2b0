/*
 * Defines the appearance choices shared by the root themes and builds a complete, frozen set from
 * loosely typed stored data. Fields are checked one by one, so a bad one does not spoil the
 * others. The caller supplies the fallback set and, for older records, a text size that is laid
 * over the typography.
 */
import {
  DEFAULT_PULSE_GRID_PRESET_ID,
  PULSE_GRID_PRESET_IDS,
  type PulseGridPresetId,
} from '../kit/controls/pulse-grid-sequence.ts';
import type { FileIconThemeId } from '../kit/file-icons/file-icon-model.ts';
import { parseFileIconThemeId } from '../kit/file-icons/file-icon-themes.ts';
import { parseSidebarNavigationLayout, type SidebarNavigationLayoutId } from './sidebar-navigation-layout.ts';
import {
  DEFAULT_TYPOGRAPHY_PREFERENCES,
  parseTypographyPreferences,
  withTypographyScale,
  type TypographyPreferences,
} from './typography/typography-preferences.ts';
import { isTypographyScale } from './typography/typography-scales.ts';

/** The choices that hold under every root theme. */
export interface SharedAppearancePreferences {
  readonly typography: TypographyPreferences;
  /** Show a hand as cursor over links and tabs. */
  readonly pointerCursors: boolean;
  readonly loadingAnimationPreset: PulseGridPresetId;
  readonly fileIconTheme: FileIconThemeId;
  readonly sidebarNavigationLayout: SidebarNavigationLayoutId;
}

/**
 * Asking the parser with null yields its own default layout, so that default is not repeated here.
 */
export const DEFAULT_SHARED_APPEARANCE_PREFERENCES: SharedAppearancePreferences = Object.freeze({
  typography: DEFAULT_TYPOGRAPHY_PREFERENCES,
  pointerCursors: false,
  loadingAnimationPreset: DEFAULT_PULSE_GRID_PRESET_ID,
  fileIconTheme: 'default',
  sidebarNavigationLayout: parseSidebarNavigationLayout(null),
});

/** Reads a section of any release. A missing or damaged field takes its fallback. */
export function normalizeSharedAppearancePreferences(
  stored: Readonly<Record<string, unknown>>,
  fallback: SharedAppearancePreferences,
  /** Older records have a text size in place of `typography`. */
  textSize?: unknown,
): SharedAppearancePreferences {
  const { pointerCursors, loadingAnimationPreset, fileIconTheme, sidebarNavigationLayout } = stored;
  // Presence decides, not validity: a stored null still goes to the parser, and only a missing key
  // takes the fallback. The parser reads text, so the value is turned back into JSON.
  const typography =
    'typography' in stored
      ? parseTypographyPreferences(JSON.stringify(stored['typography']))
      : fallback.typography;
  // Text such as "true" is no boolean and takes the fallback, so callers convert it beforehand.
  // For the loading animation, an unknown name gives the built-in default, while a value that is
  // not a string gives the caller's fallback.
  return Object.freeze({
    typography: isTypographyScale(textSize) ? withTypographyScale(typography, textSize) : typography,
    pointerCursors: typeof pointerCursors === 'boolean' ? pointerCursors : fallback.pointerCursors,
    loadingAnimationPreset:
      typeof loadingAnimationPreset === 'string'
        ? (PULSE_GRID_PRESET_IDS.find((id) => id === loadingAnimationPreset) ?? DEFAULT_PULSE_GRID_PRESET_ID)
        : fallback.loadingAnimationPreset,
    fileIconTheme:
      parseFileIconThemeId(typeof fileIconTheme === 'string' ? fileIconTheme : null) ??
      fallback.fileIconTheme,
    sidebarNavigationLayout:
      typeof sidebarNavigationLayout === 'string'
        ? parseSidebarNavigationLayout(sidebarNavigationLayout)
        : fallback.sidebarNavigationLayout,
  });
}
