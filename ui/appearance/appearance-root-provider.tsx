/*
 * Takes one appearance value and carries it to three places: contexts for the components below, a
 * style host that gets the sub-theme and colour mode, and the overlay root, whose attributes are
 * written straight to the DOM. The hooks read the same value back from the context and throw where
 * no provider is above them. Screens and overlays therefore take their attributes from one object.
 */
import { createContext, use, useLayoutEffect, type ReactNode } from 'react';
import { joinClassNames, type ClassNamePart } from '../kit/controls/class-names.ts';
import { PulseGridPresetContext } from '../kit/controls/pulse-grid-sequence.ts';
import { getDesktopOverlayRoot } from '../kit/overlays/desktop-overlay-portal.tsx';
import { applyAppearanceRootValue, type AppearanceRootValue } from './appearance-root.ts';
import type { AppearanceState } from './appearance-state.ts';
import { EditorAppearanceProvider } from './editor-appearance.tsx';
import { SubThemeStyleHost } from './sub-theme-style-host.tsx';

const AppearanceRootContext = createContext<AppearanceRootValue | null>(null);

interface AppearanceRootProviderProps {
  readonly value: AppearanceRootValue;
  readonly children: ReactNode;
}

/** Gives everything in the window its look, also the overlays. */
export function AppearanceRootProvider({ value, children }: AppearanceRootProviderProps): ReactNode {
  const { appearance, loadingAnimationPreset, markdownPresentation, revision } = value;
  // As a layout effect this runs before the browser paints, so overlays change together with the
  // screen. It depends on the identity of `value`: a new object writes the attributes again, the
  // same object writes nothing.
  useLayoutEffect(() => applyAppearanceRootValue(getDesktopOverlayRoot(document), value), [value]);
  return (
    <AppearanceRootContext value={value}>
      <PulseGridPresetContext value={loadingAnimationPreset}>
        <EditorAppearanceProvider revision={revision}>
          <SubThemeStyleHost
            subTheme={appearance.subTheme}
            colorMode={appearance.effectiveColorMode}
            markdownPresentation={markdownPresentation}
          />
          {children}
        </EditorAppearanceProvider>
      </PulseGridPresetContext>
    </AppearanceRootContext>
  );
}

/** The look of the window. */
export function useAppearance(): AppearanceState {
  return useAppearanceRoot().appearance;
}

/** Props for the outermost element of a screen. */
export function useAppearanceRootProps(...classNames: readonly ClassNamePart[]) {
  const { rootProps, appearance } = useAppearanceRoot();
  const isDark = appearance.effectiveColorMode === 'dark';
  // The class is not part of `rootProps`, so it is added here; `applyAppearanceRootValue` toggles
  // the same class for the overlay root.
  return { ...rootProps, className: joinClassNames(...classNames, isDark && 'dark') };
}

function useAppearanceRoot(): AppearanceRootValue {
  const value = use(AppearanceRootContext);
  if (!value) throw new Error('The look of the window is known only inside an AppearanceRootProvider.');
  return value;
}
