/*
 * Combines the window's look with the phase of its workspaces and shows the loading shell, the
 * home screen or the workbench accordingly. The appearance provider surrounds all three phases,
 * the scrollbar overlay and the text menu, while the appearance choices are provided to the
 * workbench alone.
 */
import type { ReactNode } from 'react';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { AppearanceRootProvider } from '#ui/appearance/appearance-root-provider.tsx';
import { ClassicScrollbarOverlay } from '#ui/appearance/classic-scrollbars/classic-scrollbar-overlay.tsx';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { HomeScreen } from './projects/home/home-screen.tsx';
import { OnboardingShellLoading } from './projects/home/onboarding-shell-loading.tsx';
import { AppearanceChoicesContext } from './appearance/appearance-choices.ts';
import { useWindowAppearance } from './appearance/use-window-appearance.ts';
import type { WindowWorkspaces, WindowWorkspacesState } from './projects/window-workspaces.ts';
import { TextMenu } from './window/text-menu.tsx';
import { Workbench } from './workbench/workbench.tsx';

interface ApplicationRootProps {
  readonly desktop: DesktopBridge;
  readonly workspaces: WindowWorkspaces;
}

/** The whole window: the workbench with a project, or the home screen. */
export function ApplicationRoot({ desktop, workspaces }: ApplicationRootProps): ReactNode {
  const { root, choices } = useWindowAppearance(desktop);
  const opened = useStoreState(workspaces);
  // The user's own themes are read from a folder. Until then, nothing is shown in the wrong colours.
  const awaitsTheme =
    choices.catalog.status === 'loading' &&
    root.appearance.diagnostics.some(({ code }) => code === 'sub-theme-missing');
  // This replaces only what is shown; the workspaces keep their own state. With a project open, a
  // loading catalogue and a missing sub-theme, the loading shell appears, and the workbench
  // follows once either condition ends. Both are needed: a theme whose folder is gone may stay
  // missing after loading, and waiting on the diagnostic alone would then never end.
  const state: WindowWorkspacesState = awaitsTheme ? { phase: 'restoring' } : opened;
  return (
    <AppearanceRootProvider value={root}>
      {state.phase === 'restoring' && <OnboardingShellLoading />}
      {state.phase === 'home' && <HomeScreen desktop={desktop} workspaces={workspaces} error={state.error} />}
      {state.phase === 'open' && (
        <AppearanceChoicesContext value={choices}>
          <Workbench desktop={desktop} workspaces={workspaces} shown={state} />
        </AppearanceChoicesContext>
      )}
      <ClassicScrollbarOverlay />
      <TextMenu desktop={desktop} />
    </AppearanceRootProvider>
  );
}
