/*
 * Draws the page of experimental switches from one ordered table. An entry with two names becomes
 * a switch bound to a stored setting; an entry with one name is filled with content that the
 * caller hands in. Since the table alone decides the order, supplied rows can stand between the
 * switches.
 */
import { Fragment, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { ExperimentalSettings } from '../preferences/experimental-settings.ts';
import { usePreference } from '../preferences/preference.ts';
import { experimentalSettings } from '../preferences/preferences.ts';
import type { ExperimentalRows } from '../window/window-feature.ts';
import { SettingsPage, SettingsSwitchRow } from './settings-parts.tsx';

/** The switches in the order of the page. A name alone is the place of what a feature adds. */
const EXPERIMENTAL_SETTING_ROWS = [
  ['projectSwitcherRail', 'enableProjectSwitcherRail'],
  ['multiRootWorkspaces', 'enableMultiRootWorkspaces'],
  ['notionImport', 'enableNotionImport'],
  ['googleDriveImport', 'enableGoogleDriveImport'],
  ['obsidianImport', 'enableObsidianImport'],
  ['airtableImport', 'enableAirtableImport'],
  'viewerPlugins',
  ['editorSaveStatus', 'enableEditorSaveStatus'],
  'gitAutoCommit',
  ['markdownBlockDrag', 'enableMarkdownBlockDrag'],
  ['markdownHeadingOutline', 'enableMarkdownHeadingOutline'],
  ['projectsHome', 'enableAssetLibraryHome'],
  'cloudWorkspace',
  ['flowFiles', 'enableZodirAdozFiles'],
] as const satisfies readonly (keyof ExperimentalRows | readonly [string, keyof ExperimentalSettings])[];

interface ExperimentalSettingsSectionProps {
  /**
   * Looked up by the single names of the table. A name with nothing under it draws nothing.
   */
  readonly featureRows: ExperimentalRows;
}

export function ExperimentalSettingsSection({ featureRows }: ExperimentalSettingsSectionProps): ReactNode {
  const { t } = useLocalization();
  const settings = usePreference(experimentalSettings);
  return (
    <SettingsPage title={t('settings.experimental.title')} detail={t('settings.experimental.detail')}>
      {EXPERIMENTAL_SETTING_ROWS.map((row) => {
        // Has to come before the destructuring below, which would take a string apart into its
        // first two letters.
        if (typeof row === 'string') return <Fragment key={row}>{featureRows[row]}</Fragment>;
        // The two names can differ: 'projectsHome' finds the texts, while the switch reads and
        // sets enableAssetLibraryHome.
        const [messageKey, key] = row;
        return (
          <SettingsSwitchRow
            key={key}
            label={t(`settings.experimental.${messageKey}.title`)}
            detail={t(`settings.experimental.${messageKey}.detail`)}
            checked={settings[key]}
            onChange={(checked) => experimentalSettings.set({ [key]: checked })}
          />
        );
      })}
    </SettingsPage>
  );
}
