import { useState, useSyncExternalStore, type ReactNode } from 'react';
import type { DesktopBridge } from '#shared/desktop-bridge/desktop-bridge.ts';
import { AppearanceRootProvider } from '#ui/appearance/appearance-root-provider.tsx';
import { ClassicScrollbarOverlay } from '#ui/scrolling/classic-scrollbar-overlay.tsx';
import { HomeScreen } from './home/home-screen.tsx';
import { usePreference } from './preferences/preference.ts';
import { experimentalSettings } from './preferences/preferences.ts';
import { RestoringScreen } from './restoring-screen.tsx';
import { WindowAppearanceContext } from './settings/window-appearance-context.ts';
import { useWindowAppearance } from './use-window-appearance.ts';
import { createWindowWorkspaces, type WindowWorkspacesState } from './window-workspaces/window-workspaces.ts';
import { Workbench } from './workbench/workbench.tsx';

/** The whole window: its projects, or the way to them. */
export function ApplicationRoot({ desktop }: { readonly desktop: DesktopBridge }): ReactNode {
  const windowAppearance = useWindowAppearance(desktop);
  const { root: appearance } = windowAppearance;
  const [workspaces] = useState(() => createWindowWorkspaces(desktop));
  // A theme of the user's own is read from its folder: nothing is shown in other colours before that.
  const awaitsTheme =
    windowAppearance.catalog.status === 'loading' &&
    appearance.appearance.diagnostics.some(({ code }) => code === 'sub-theme-missing');
  const opened = useSyncExternalStore(workspaces.subscribe, workspaces.getState);
  const state: WindowWorkspacesState = awaitsTheme ? { phase: 'restoring' } : opened;
  const experimental = usePreference(experimentalSettings);
  const shared = { desktop, appearance, workspaces, experimentalSettings: experimental };
  return (
    <AppearanceRootProvider value={appearance}>
      {state.phase === 'restoring' && <RestoringScreen appearance={appearance} />}
      {state.phase === 'home' && <HomeScreen {...shared} error={state.error} />}
      {state.phase === 'open' && (
        <WindowAppearanceContext value={windowAppearance}>
          <Workbench {...shared} key={state.workspace.id} shown={state} />
        </WindowAppearanceContext>
      )}
      <ClassicScrollbarOverlay />
    </AppearanceRootProvider>
  );
}
