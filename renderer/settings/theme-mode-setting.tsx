/*
 * Lets the user pick light, dark or system, each button carrying a miniature window in the theme
 * that the mode would use. The modes come from the palette of the root theme, and the policy
 * decision tells which one is active and which are allowed. Nothing is stored here: a click goes
 * out through onThemeModeChange, and the row changes when new props come in.
 */
import { Monitor, Moon, Sun, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { ColorMode } from '#shared/appearance/sub-theme-first-paint.ts';
import { appearanceDecisionAllows, type AppearancePolicyDecision } from '#ui/appearance/appearance-policy.ts';
import { DEFAULT_MARKDOWN_PRESENTATION } from '#ui/appearance/markdown-presentation.ts';
import { getRootThemeDefinition, type ThemeMode } from '#ui/appearance/root-theme.ts';
import { SubThemeStyleHost } from '#ui/appearance/sub-theme-style-host.tsx';
import type { SubTheme } from '#ui/appearance/sub-theme.ts';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import './theme-mode-setting.css';

/**
 * The record type asks for an icon for each ThemeMode, so a new mode doesn't compile until it has
 * one.
 */
const THEME_MODE_OPTIONS: Readonly<Record<ThemeMode, LucideIcon>> = {
  light: Sun,
  dark: Moon,
  system: Monitor,
};

interface ThemeModeSettingRowProps {
  readonly interfaceStyle: string;
  readonly decision: AppearancePolicyDecision<ThemeMode>;
  /** What each mode would show. */
  readonly subThemes: Readonly<Record<ColorMode, SubTheme>>;
  /**
   * Called for allowed modes only, but also when the mode clicked is already active.
   */
  readonly onThemeModeChange: (mode: ThemeMode) => void;
}

/** Light, dark or as the system has it, each as a small picture of the window. */
export function ThemeModeSettingRow(props: ThemeModeSettingRowProps): ReactNode {
  const { interfaceStyle, decision, subThemes, onThemeModeChange } = props;
  const { t } = useLocalization();
  const { palette } = getRootThemeDefinition(interfaceStyle);
  // With a palette that isn't adaptive there is nothing to choose, so the whole row stays away.
  // The hook stands above this return because React needs the same hooks on each render.
  if (palette.kind !== 'adaptive') return null;
  const reason = decision.reasonKey && t(decision.reasonKey);
  return (
    <div className="desktop-theme-mode-row">
      <div
        className="desktop-theme-choice-list"
        role="group"
        aria-label={t('settings.appearance.theme.ariaLabel')}
      >
        {palette.modes.map((mode) => {
          const Icon = THEME_MODE_OPTIONS[mode];
          const isActive = mode === decision.effectiveValue;
          // A forbidden mode gets aria-disabled and not disabled: the button can still be focused,
          // and its title can tell the reason. It also still receives clicks, which is why onClick
          // checks isAllowed itself.
          const isAllowed = appearanceDecisionAllows(decision, mode);
          return (
            <button
              key={mode}
              type="button"
              className={joinClassNames(
                'desktop-theme-choice',
                isActive && 'active',
                !isAllowed && 'is-policy-controlled',
              )}
              aria-pressed={isActive}
              aria-disabled={!isAllowed || undefined}
              title={reason}
              onClick={() => isAllowed && onThemeModeChange(mode)}
            >
              <ThemeModePreview mode={mode} subThemes={subThemes} />
              <span className="desktop-theme-choice-label">
                <Icon size={13} strokeWidth={1.75} aria-hidden />
                {t(`settings.appearance.theme.${mode}`)}
              </span>
            </button>
          );
        })}
      </div>
      {reason && <small className="desktop-appearance-policy-reason">{reason}</small>}
    </div>
  );
}

function ThemeModePreview({
  mode,
  subThemes,
}: {
  readonly mode: ThemeMode;
  readonly subThemes: ThemeModeSettingRowProps['subThemes'];
}): ReactNode {
  // The system mode can turn out either way, so it gets two surfaces, light before dark; the mode
  // dark gives a list of just dark and a single surface.
  const colorModes: readonly ColorMode[] = mode === 'system' ? ['light', 'dark'] : [mode];
  return (
    <span className={joinClassNames('desktop-theme-preview', mode === 'system' && mode)} aria-hidden>
      {colorModes.map((colorMode) => (
        <ThemeModePreviewSurface key={colorMode} colorMode={colorMode} subTheme={subThemes[colorMode]} />
      ))}
    </span>
  );
}

/** An appearance root of its own, so that the theme colours it like a window. */
function ThemeModePreviewSurface({
  colorMode,
  subTheme,
}: {
  readonly colorMode: ColorMode;
  readonly subTheme: SubTheme;
}): ReactNode {
  // The dark class and the theme id sit on this element and not on the page, so a light and a dark
  // surface can stand in one preview. The Markdown presentation is the default one, so the user's
  // own choice of it doesn't reach the preview.
  return (
    <span
      className={joinClassNames('desktop-theme-preview-surface', colorMode === 'dark' && 'dark')}
      data-mv-appearance-root="true"
      data-sub-theme-id={subTheme.id}
    >
      <SubThemeStyleHost
        subTheme={subTheme}
        colorMode={colorMode}
        markdownPresentation={DEFAULT_MARKDOWN_PRESENTATION}
      />
      <span className="desktop-theme-preview-sidebar">
        <i />
        <i />
        <i />
      </span>
      <span className="desktop-theme-preview-panel">
        <i className="title" />
        <i />
        <i />
        <i className="accent" />
      </span>
    </span>
  );
}
