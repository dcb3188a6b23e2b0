/*
 * Draws the placeholder screen of a starting window: a loader under a drag region, so the window
 * can be moved while it waits. It holds no state, and its root uses the onboarding-shell
 * appearance props.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useAppearanceRootProps } from '#ui/appearance/appearance-root-provider.tsx';
import './home-page.css';
import { WindowDragRegion } from '../../window/titlebar/window-drag-region.tsx';
import { WindowScreenLoader } from '../../window/window-loaders.tsx';

/** Shown at the start, until it is known which folders the window opens. */
export function OnboardingShellLoading(): ReactNode {
  const { t } = useLocalization();
  return (
    <main {...useAppearanceRootProps('onboarding-shell')} data-mv-scrollbar="content">
      <WindowDragRegion className="onboarding-titlebar" />
      <WindowScreenLoader ariaLabel={t('workspace.restoring.ariaLabel')} />
    </main>
  );
}
