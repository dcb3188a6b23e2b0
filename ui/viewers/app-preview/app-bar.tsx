/*
 * Draws the bar of an app preview and the buttons that switch its mode. The bar takes its buttons
 * as children, and the mode buttons come as a bare array, so they can sit among them. The current
 * mode belongs to the caller, who hears of each click through `onModeChange`.
 */
import { Code, MonitorPlay, ScrollText, Settings2, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { PageMessageId } from '#localization/message-ids.ts';
import { ToolButton } from '../../kit/controls/button.tsx';

export type AppPreviewMode = 'preview' | 'source' | 'logs' | 'settings';

interface AppBarProps {
  readonly name: string;
  /**
   * Goes into `data-status` only; people read `label`.
   */
  readonly status: string;
  readonly label: string;
  /** The buttons. */
  readonly children: ReactNode;
}

export function AppBar({ name, status, label, children }: AppBarProps): ReactNode {
  const { t } = useLocalization();
  return (
    <header className="app-bar">
      <strong dir="auto">{name}</strong>
      <span className="app-bar__status" data-status={status}>
        {label}
      </span>
      <div className="app-bar__tools" role="toolbar" aria-label={t('editor.app.controls')}>
        {children}
      </div>
    </header>
  );
}

/**
 * The record type demands an entry for each mode, so a new mode doesn't compile without one.
 * Labels are message ids, translated at render.
 */
const MODES: Readonly<Record<AppPreviewMode, readonly [icon: LucideIcon, label: PageMessageId]>> = {
  preview: [MonitorPlay, 'editor.app.preview'],
  source: [Code, 'editor.app.manifestSource'],
  logs: [ScrollText, 'editor.app.runtimeLogs'],
  settings: [Settings2, 'editor.app.setup.settingsTitle'],
};

interface ModeButtonsProps {
  readonly modes: readonly AppPreviewMode[];
  readonly mode: AppPreviewMode;
  readonly onModeChange: (mode: AppPreviewMode) => void;
}

export function ModeButtons({ modes, mode, onModeChange }: ModeButtonsProps): ReactNode {
  const { t } = useLocalization();
  // The order is that of `modes`. A click on the pressed button is reported too.
  return modes.map((each) => {
    const [icon, label] = MODES[each];
    return (
      <ToolButton
        key={each}
        icon={icon}
        label={t(label)}
        aria-pressed={each === mode}
        data-mv-interaction="navigation"
        onClick={() => onModeChange(each)}
      />
    );
  });
}
