/*
 * Draws the title bar: the brand and the project context on the left, a stretch to drag the window
 * by, then the actions and three window buttons. It keeps no state of its own. What the hooks of
 * `window-state.ts` report goes onto the header as data attributes, for style sheets to select on,
 * and a click on a window button goes back through `performDesktopWindowAction`.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { BrandMarkImage } from '../brand-mark-image.tsx';
import './desktop-titlebar.css';
import './windows-xp-titlebar.css';
import {
  performDesktopWindowAction,
  usePlatformCapabilities,
  useWindowFocus,
  useWindowFullScreen,
} from './window-state.ts';

interface DesktopTitlebarProps {
  /** Which project the window shows. */
  readonly context?: ReactNode;
  /**
   * Left undefined, its wrapper is not rendered either.
   */
  readonly actions?: ReactNode;
}

/** The title bar. Its window buttons show only in interface styles that draw their own. */
export function DesktopTitlebar({ context, actions }: DesktopTitlebarProps): ReactNode {
  const { t } = useLocalization();
  // Null on the first render, so the attributes for the chrome mode and the platform are absent
  // until the answer comes.
  const capabilities = usePlatformCapabilities();
  const isFullScreen = useWindowFullScreen();
  const isFocused = useWindowFocus();
  // Class name, label and action of each button, in the order shown. `as const` keeps the actions
  // as literal types, which `performDesktopWindowAction` requires; the action also serves as the
  // React key.
  const controls = [
    ['is-minimize', t('shell.windowControls.minimize'), 'minimize'],
    ['is-maximize', t('shell.windowControls.maximize'), 'toggle-maximize'],
    ['is-close', t('shell.windowControls.close'), 'close'],
  ] as const;
  // React writes a false data attribute as "false", so `data-window-active` is present either way,
  // while `|| undefined` removes the full-screen one when it does not apply.
  return (
    <header
      className="desktop-titlebar"
      data-window-drag-region="true"
      data-window-chrome-mode={capabilities?.windowChrome.mode}
      data-window-platform={capabilities?.platform}
      data-window-active={isFocused}
      data-window-full-screen={isFullScreen || undefined}
    >
      <div className="desktop-titlebar-layout">
        <div className="desktop-titlebar-left">
          <span className="desktop-titlebar-brand" aria-hidden>
            <BrandMarkImage className="desktop-titlebar-brand-icon" tone="lite" />
            <span className="desktop-titlebar-brand-name">{t('shell.brand.name')}</span>
            <span className="desktop-titlebar-brand-separator">—</span>
          </span>
          {context}
        </div>
        <div className="desktop-titlebar-drag-fill" data-window-drag-region="true" aria-hidden />
        <div className="desktop-titlebar-trailing">
          {actions !== undefined && <div className="desktop-titlebar-actions">{actions}</div>}
          <div className="desktop-window-controls" data-window-no-drag="true">
            {controls.map(([className, label, action]) => (
              <button
                key={action}
                type="button"
                className={`desktop-window-control ${className}`}
                aria-label={label}
                title={label}
                onClick={() => performDesktopWindowAction(action)}
              >
                <span aria-hidden />
              </button>
            ))}
          </div>
        </div>
      </div>
    </header>
  );
}
