/*
 * Wraps a test screen in the application's appearance, worked out from props and fixed defaults
 * instead of stored preferences. The props become an appearance root value, which is put on the
 * page's shell and also handed down through a provider. `Screen` reads it below that provider and
 * puts it on the `main` element.
 */
import { useLayoutEffect, useMemo, type ComponentProps, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { ColorMode } from '#shared/appearance/sub-theme-first-paint.ts';
import { AppearanceRootProvider, useAppearanceRootProps } from '#ui/appearance/appearance-root-provider.tsx';
import { createAppearanceRootValue } from '#ui/appearance/appearance-root.ts';
import { resolveAppearanceState } from '#ui/appearance/appearance-state.ts';
import { DEFAULT_MARKDOWN_PRESENTATION } from '#ui/appearance/markdown-presentation.ts';
import { DEFAULT_ROOT_THEME_ID } from '#ui/appearance/root-theme.ts';
import {
  DEFAULT_TYPOGRAPHY_PREFERENCES,
  type TypographyPreferences,
} from '#ui/appearance/typography/typography-preferences.ts';
import { useResolvedTypography } from '#ui/appearance/typography/use-resolved-typography.ts';
import { syncInitialShellAppearance } from '../appearance/first-paint/sync-initial-shell-appearance.ts';
import './harnesses.css';

interface HarnessScreenProps extends ComponentProps<'main'> {
  /** The root theme. */
  readonly interfaceStyle?: string;
  readonly mode?: ColorMode;
  /**
   * Without it, the request for a sub-theme is left out altogether.
   */
  readonly subThemeId?: string | undefined;
  readonly typography?: TypographyPreferences;
}

/** A test screen in a look of its own, which nothing that is stored changes. */
export function HarnessScreen({
  interfaceStyle = DEFAULT_ROOT_THEME_ID,
  mode = 'light',
  subThemeId,
  typography = DEFAULT_TYPOGRAPHY_PREFERENCES,
  ...attributes
}: HarnessScreenProps): ReactNode {
  const { locale } = useLocalization();
  const fonts = useResolvedTypography(typography, locale);
  // Remembered so that a render with the same look keeps the same value, and the effect below does
  // not run again.
  const root = useMemo(() => {
    // The sub-theme is asked for in both modes, so it stays requested when `mode` changes.
    const appearance = resolveAppearanceState({
      interfaceStyle,
      themeMode: mode,
      sidebarNavigationLayout: 'bottom-horizontal',
      fileIconTheme: 'default',
      ...(subThemeId && { requestedSubThemeIds: { light: subThemeId, dark: subThemeId } }),
    });
    return createAppearanceRootValue({
      appearance,
      markdownPresentation: DEFAULT_MARKDOWN_PRESENTATION,
      loadingAnimationPreset: 'grid-a',
      pointerCursors: false,
      diffMarkers: 'color',
      typography: fonts,
    });
  }, [interfaceStyle, mode, subThemeId, fonts]);
  // A layout effect runs before the browser paints, so the shell does not show one frame in the
  // former look.
  useLayoutEffect(() => syncInitialShellAppearance(root.appearance, undefined), [root]);
  return (
    <AppearanceRootProvider value={root}>
      <Screen {...attributes} />
    </AppearanceRootProvider>
  );
}

/**
 * A component of its own because the hook has to run beneath the provider; called in
 * `HarnessScreen`, it would look for a provider further up.
 */
function Screen({ className, ...attributes }: ComponentProps<'main'>): ReactNode {
  // The appearance props come last and so win over attributes of the same name. `className` goes
  // through the hook, so that a caller's class is not lost that way.
  return <main {...attributes} {...useAppearanceRootProps('app-shell', className)} />;
}
