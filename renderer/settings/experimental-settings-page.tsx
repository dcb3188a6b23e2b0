import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { ExperimentalSettings } from '../preferences/experimental-settings.ts';
import { usePreference } from '../preferences/preference.ts';
import { experimentalSettings } from '../preferences/preferences.ts';
import { SettingsPage, SettingsSwitchRow } from './settings-parts.tsx';

/** The switches in the order of the page. Add a line when the feature behind a switch is built. */
const EXPERIMENTAL_SETTING_ROWS = [
  ['projectSwitcherRail', 'enableProjectSwitcherRail'],
  ['multiRootWorkspaces', 'enableMultiRootWorkspaces'],
  ['notionImport', 'enableNotionImport'],
  ['googleDriveImport', 'enableGoogleDriveImport'],
  ['obsidianImport', 'enableObsidianImport'],
  ['airtableImport', 'enableAirtableImport'],
  ['editorSaveStatus', 'enableEditorSaveStatus'],
  ['markdownBlockDrag', 'enableMarkdownBlockDrag'],
  ['markdownHeadingOutline', 'enableMarkdownHeadingOutline'],
  ['projectsHome', 'enableAssetLibraryHome'],
  ['flowFiles', 'enableZodirAdozFiles'],
] as const satisfies readonly (readonly [string, keyof ExperimentalSettings])[];

interface ExperimentalSettingsSectionProps {
  /** What else can be tried. */
  readonly children: ReactNode;
}

export function ExperimentalSettingsSection({ children }: ExperimentalSettingsSectionProps): ReactNode {
  const { t } = useLocalization();
  const settings = usePreference(experimentalSettings);
  return (
    <SettingsPage title={t('settings.experimental.title')} detail={t('settings.experimental.detail')}>
      {EXPERIMENTAL_SETTING_ROWS.map(([messageKey, key]) => (
        <SettingsSwitchRow
          key={key}
          label={t(`settings.experimental.${messageKey}.title`)}
          detail={t(`settings.experimental.${messageKey}.detail`)}
          checked={settings[key]}
          onChange={(checked) => experimentalSettings.set({ [key]: checked })}
        />
      ))}
      {children}
    </SettingsPage>
  );
}
