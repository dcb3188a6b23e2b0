/*
 * Spreads one appearance value along two routes. Components below receive the loader preset and
 * the revision through contexts, and the sub-theme's styles are rendered beside them. The overlay
 * root is an element outside this component's output, so an effect writes the attributes onto it
 * directly.
 */
import { createContext, use, useLayoutEffect, type ReactNode } from 'react';
import {
  DEFAULT_PULSE_GRID_PRESET_ID,
  PULSE_GRID_PRESET_FRAMES,
  type PulseGridFrames,
  type PulseGridPresetId,
} from '../controls/pulse-grid-sequence.ts';
import { getDesktopOverlayRoot } from '../overlays/desktop-overlay-portal.tsx';
import { applyAppearanceRootValue, type AppearanceRootValue } from './appearance-root.ts';
import { EditorAppearanceProvider } from './editor-appearance.tsx';
import { SubThemeStyleHost } from './sub-theme-style-host.tsx';

/**
 * Loaders outside a provider get the default preset.
 */
const LoadingAnimationPresetContext = createContext<PulseGridPresetId>(DEFAULT_PULSE_GRID_PRESET_ID);

/** The frames of the animation that the user has chosen for the window's loaders. */
export function useLoadingAnimationFrames(): PulseGridFrames {
  return PULSE_GRID_PRESET_FRAMES[use(LoadingAnimationPresetContext)];
}

interface AppearanceRootProviderProps {
  readonly value: AppearanceRootValue;
  readonly children: ReactNode;
}

/** Brings a window's look to everything in it, to its overlays too. */
export function AppearanceRootProvider({ value, children }: AppearanceRootProviderProps): ReactNode {
  const { appearance, loadingAnimationPreset, markdownPresentation, revision } = value;
  // A layout effect runs before the browser paints, so overlays do not show the old look for a
  // frame. It depends on the identity of `value`: a new object is applied again even if its
  // contents are equal.
  useLayoutEffect(() => applyAppearanceRootValue(getDesktopOverlayRoot(document), value), [value]);
  return (
    <LoadingAnimationPresetContext value={loadingAnimationPreset}>
      <EditorAppearanceProvider revision={revision}>
        <SubThemeStyleHost
          subTheme={appearance.subTheme}
          colorMode={appearance.effectiveColorMode}
          markdownPresentation={markdownPresentation}
        />
        {children}
      </EditorAppearanceProvider>
    </LoadingAnimationPresetContext>
  );
}
