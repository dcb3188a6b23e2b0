/*
 * Draws the appearance page of the settings, where a choice is written as soon as it is made and
 * there is no save step. Two sources feed it: the stored preferences, which say what was asked
 * for, and the resolved appearance, which says what is in effect. The theme pack part gets both,
 * with a reason key beside them, because request and result can differ. Changes go out through
 * `settings`; no control keeps its value in this component, so each shows what comes back from
 * those sources.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { ColorMode } from '#shared/appearance/sub-theme-first-paint.ts';
import { useAppearance } from '#ui/appearance/appearance-root-provider.tsx';
import { getActiveRootThemePreferences } from '#ui/appearance/appearance-settings.ts';
import { resolveAppearanceState } from '#ui/appearance/appearance-state.ts';
import { INTERFACE_STYLE_OPTIONS } from '#ui/appearance/root-theme.ts';
import { SegmentedControl } from '#ui/kit/controls/choice.tsx';
import { PulseGridLoader } from '#ui/kit/controls/loading-indicator.tsx';
import { PULSE_GRID_PRESET_FRAMES, PULSE_GRID_PRESET_IDS } from '#ui/kit/controls/pulse-grid-sequence.ts';
import { FILE_ICON_THEMES } from '#ui/kit/file-icons/file-icon-themes.ts';
import { FileGlyphIcon } from '#ui/kit/file-icons/file-icons.tsx';
import { useAppearanceChoices } from '../appearance/appearance-choices.ts';
import { SettingsPage, SettingsRow, SettingsSelectRow, SettingsSwitchRow } from './settings-parts.tsx';
import { ThemeModeSettingRow } from './theme-mode-setting.tsx';
import { ThemePackSettings } from './theme-pack-settings.tsx';

/**
 * Only the names count; no such files are opened here. Each name is also the React key of its
 * icon, so the names must stay distinct.
 */
const SAMPLE_FILES = ['Notes.md', 'Prices.csv', 'index.html', 'Map.png', 'Plan.pdf'];

/** Everything here changes the window at once. */
export function AppearanceSettingsSection(): ReactNode {
  const { t } = useLocalization();
  const { preferences, settings, catalog } = useAppearanceChoices();
  const appearance = useAppearance();
  const { rootThemeId, effectiveColorMode } = appearance;
  const { typography, fileIconTheme, loadingAnimationPreset, pointerCursors } = preferences.shared;
  // Requests are kept per colour mode and indexed with 'light' or 'dark', which is why a change of
  // sub-theme below has to name the mode it is for.
  const { requestedSubThemeIds } = getActiveRootThemePreferences(preferences);
  // Resolves the current appearance again as if the mode were `themeMode`, so the mode row can
  // show the sub-themes of both modes while one is in effect. The spread has to come first,
  // because the three values after it replace those of `appearance`. With dark in effect,
  // subThemeIn('light') still answers for light.
  const subThemeIn = (themeMode: ColorMode) =>
    resolveAppearanceState({
      ...appearance,
      themeMode,
      requestedSubThemeIds,
      subThemeCatalog: catalog.snapshot,
    }).subTheme;

  // The sub-theme is read and written for the effective mode: in dark, the request is
  // requestedSubThemeIds['dark'] and a change is sent with 'dark'. The way back to the theme's
  // content font is offered only while a font is set explicitly, and it passes the other
  // typography values along unchanged. Loading presets are labelled by position, index 0 as number
  // 1, but stored by id, so a new order changes the numbers and not the choice.
  return (
    <SettingsPage title={t('settings.appearance.title')} detail={t('settings.appearance.detail')}>
      <ThemeModeSettingRow
        interfaceStyle={rootThemeId}
        decision={appearance.decisions.themeMode}
        subThemes={{ light: subThemeIn('light'), dark: subThemeIn('dark') }}
        onThemeModeChange={settings.setThemeMode}
      />
      <SettingsRow label={t('settings.appearance.interfaceStyle.title')}>
        <SegmentedControl
          label={t('settings.appearance.interfaceStyle.title')}
          value={rootThemeId}
          options={INTERFACE_STYLE_OPTIONS.map(({ id, labelKey }) => ({ value: id, label: t(labelKey) }))}
          onChange={settings.setInterfaceStyle}
        />
      </SettingsRow>
      <ThemePackSettings
        catalog={catalog}
        rootThemeId={rootThemeId}
        requestedSubThemeId={requestedSubThemeIds[effectiveColorMode]}
        effectiveSubThemeId={appearance.subThemeId}
        reasonKey={appearance.decisions.subTheme.reasonKey}
        effectiveColorMode={effectiveColorMode}
        onSubThemeChange={(subThemeId) => settings.setSubThemeId(subThemeId, effectiveColorMode)}
        onUseThemeContentFont={
          typography.contentFont.mode === 'explicit'
            ? () =>
                settings.setShared({ typography: { ...typography, contentFont: { mode: 'follow-theme' } } })
            : undefined
        }
      />
      <SettingsSelectRow
        label={t('settings.appearance.fileIcons.title')}
        value={fileIconTheme}
        options={FILE_ICON_THEMES.map(({ id }) => ({
          value: id,
          label: t(`settings.appearance.fileIcons.${id}`),
        }))}
        onChange={(id) => settings.setShared({ fileIconTheme: id })}
      >
        <span className="desktop-settings-file-icons" aria-hidden>
          {SAMPLE_FILES.map((name) => (
            <FileGlyphIcon key={name} name={name} theme={fileIconTheme} />
          ))}
        </span>
      </SettingsSelectRow>
      <SettingsRow label={t('settings.appearance.loadingAnimation.title')}>
        <SegmentedControl
          label={t('settings.appearance.loadingAnimation.title')}
          value={loadingAnimationPreset}
          options={PULSE_GRID_PRESET_IDS.map((id, index) => ({
            value: id,
            label: t('settings.appearance.loadingAnimation.preset', { number: index + 1 }),
            icon: <PulseGridLoader size="xs" frames={PULSE_GRID_PRESET_FRAMES[id]} ariaHidden />,
          }))}
          onChange={(id) => settings.setShared({ loadingAnimationPreset: id })}
        />
      </SettingsRow>
      <SettingsSwitchRow
        label={t('settings.appearance.pointerCursors.title')}
        detail={t('settings.appearance.pointerCursors.detail')}
        checked={pointerCursors}
        onChange={(checked) => settings.setShared({ pointerCursors: checked })}
      />
    </SettingsPage>
  );
}
