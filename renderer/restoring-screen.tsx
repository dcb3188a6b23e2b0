import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useLoadingAnimationFrames } from '#ui/appearance/appearance-root-provider.tsx';
import type { AppearanceRootValue } from '#ui/appearance/appearance-root.ts';
import { joinClassNames } from '#ui/controls/class-names.ts';
import { PulseGridLoader } from '#ui/controls/loading-indicator.tsx';
import { WindowDragRegion } from './titlebar/window-drag-region.tsx';
import './restoring-screen.css';

/** While the folders of the last time are being looked for. */
export function RestoringScreen({ appearance }: { readonly appearance: AppearanceRootValue }): ReactNode {
  const { t } = useLocalization();
  const frames = useLoadingAnimationFrames();
  const isDark = appearance.appearance.effectiveColorMode === 'dark';
  return (
    <main {...appearance.rootProps} className={joinClassNames('onboarding-shell', isDark && 'dark')}>
      <WindowDragRegion className="onboarding-titlebar" />
      <div className="restoring-screen-loader">
        <PulseGridLoader size="sm" tone="neutral" frames={frames} ariaLabel={t('shell.restoring')} />
      </div>
    </main>
  );
}
