import { useCallback, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { ExperimentalSettings } from '../preferences/experimental-settings.ts';
import { usePreference } from '../preferences/preference.ts';
import { experimentalSettings } from '../preferences/preferences.ts';
import { hasMembers, type DesktopWith } from './desktop-members.ts';
import { SettingsPage, SettingsSwitchRow } from './settings-parts.tsx';
import { useRemoteState } from './use-remote-state.ts';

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
] as const satisfies readonly (readonly [string, keyof ExperimentalSettings])[];

interface ExperimentalSettingsSectionProps {
  readonly desktop: DesktopBridge;
}

export function ExperimentalSettingsSection({ desktop }: ExperimentalSettingsSectionProps): ReactNode {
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
      {hasMembers(desktop, 'getGitAutoCommitSettings', 'setGitAutoCommitExperimentalOptIn') && (
        <GitAutoCommitRow desktop={desktop} />
      )}
    </SettingsPage>
  );
}

/** Each project then has a switch of its own. */
function GitAutoCommitRow({
  desktop,
}: {
  readonly desktop: DesktopWith<'getGitAutoCommitSettings' | 'setGitAutoCommitExperimentalOptIn'>;
}): ReactNode {
  const { t } = useLocalization();
  const { state, phase, run } = useRemoteState(
    useCallback(() => desktop.getGitAutoCommitSettings({}), [desktop]),
  );
  return (
    <SettingsSwitchRow
      label={t('settings.experimental.gitAutoCommit.title')}
      detail={t('settings.experimental.gitAutoCommit.detail')}
      error={phase === 'failed' && t('settings.shared.notChanged')}
      checked={state?.experimentalOptIn === true}
      disabled={state === null}
      onChange={(enabled) =>
        run(() => desktop.setGitAutoCommitExperimentalOptIn({ enabled }), { experimentalOptIn: enabled })
      }
    />
  );
}
