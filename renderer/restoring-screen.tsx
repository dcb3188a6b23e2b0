/*
 * Fills the window with a labelled loader inside the onboarding shell, below a region for dragging
 * the window. It takes no props and keeps no state or timer, so its parent alone decides when it
 * gives way to another screen.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useAppearanceRootProps } from '#ui/appearance/appearance-root-provider.tsx';
import { PulseGridLoader } from '#ui/controls/loading-indicator.tsx';
import './home/home-page.css';
import './restoring-screen.css';
import { WindowDragRegion } from './titlebar/window-drag-region.tsx';

/** Shown at the start, until it is known which folders the window opens. */
export function RestoringScreen(): ReactNode {
  const { t } = useLocalization();
  return (
    <main {...useAppearanceRootProps('onboarding-shell')}>
      <WindowDragRegion className="onboarding-titlebar" />
      <div className="restoring-screen-loader">
        <PulseGridLoader ariaLabel={t('shell.restoring')} />
      </div>
    </main>
  );
}
