/*
 * Renders the rows with which a project's sync source and backup are chosen. The form keeps no
 * state of its own: values come from `config` and `service`, and each choice leaves through
 * `onChange` as a function from one configuration to the next. Both edit helpers spread the
 * configuration they are handed, not the one that was rendered, so an edit can be applied to a
 * newer copy without undoing its other fields.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { MarrovekWorkspaceConfig, SyncService } from '#shared/git/marrovek-workspace-config.ts';
import { SettingsSelectRow, SettingsSwitchRow } from '../../settings/settings-parts.tsx';

interface ProjectSyncSettingsFormProps {
  readonly config: MarrovekWorkspaceConfig;
  /** Where the project's history really is; the configuration may not know it. */
  readonly service: SyncService;
  readonly remotes: readonly string[];
  readonly branches: readonly string[];
  readonly cloudEnabled: boolean;
  readonly onChange: (edit: (config: MarrovekWorkspaceConfig) => MarrovekWorkspaceConfig) => void;
}

/** Every choice is saved at once. */
export function ProjectSyncSettingsForm(props: ProjectSyncSettingsFormProps): ReactNode {
  // `home` may differ from the configured service. With `home` as `github`, `marrovek` configured
  // and the cloud enabled, the first row shows `github` and offers only `github` and `custom`.
  const { config, service: home, remotes, branches, cloudEnabled, onChange } = props;
  const { t } = useLocalization();
  const { sourceOfTruth } = config.sync;
  const { backup } = config;

  // The cloud service stays in the list while it is the current value, even if it is disabled, so
  // that the select still has an option for its value.
  const servicesWith = (current: SyncService) =>
    (['github', 'custom', 'marrovek'] as const)
      .filter((service) => service !== 'marrovek' || cloudEnabled || current === service)
      .map((value) => ({ value, label: t(`settings.cloud.service.${value}`) }));
  /** Includes the current name even if the repository no longer has it. */
  const namesWith = (names: readonly string[], current: string | null) => [
    { value: '', label: t('settings.shared.notConfigured') },
    ...[...new Set([...names, ...(current === null ? [] : [current])])].map((name) => ({
      value: name,
      label: name,
    })),
  ];
  // The remote and branch rows pass `git` too, which keeps `primaryRemote` and `watchedBranch`
  // equal to what was chosen. A change of service leaves the git fields as they are.
  const changeSource = (fields: Partial<typeof sourceOfTruth>, git: Partial<typeof config.git> = {}) =>
    onChange((now) => ({
      ...now,
      sync: { ...now.sync, sourceOfTruth: { ...now.sync.sourceOfTruth, ...fields } },
      git: { ...now.git, ...git },
    }));
  const changeBackup = (fields: Partial<typeof backup>) =>
    onChange((now) => ({ ...now, backup: { ...now.backup, ...fields } }));

  // In the rows of names an empty string stands for null: `?? ''` on the way in, `|| null` on the
  // way out. Choosing `marrovek` for the backup clears its branch in the same edit; with another
  // service the spread of `false` adds nothing and the branch stays.
  return (
    <>
      <SettingsSelectRow
        label={t('settings.cloud.sourceOfTruth')}
        value={home}
        options={servicesWith(home).filter(
          ({ value }) => value === home || value !== sourceOfTruth.service, // that would change nothing
        )}
        onChange={(service) => changeSource({ service })}
      />
      <SettingsSelectRow
        label={t('settings.cloud.remote')}
        value={sourceOfTruth.remote ?? ''}
        options={namesWith(remotes, sourceOfTruth.remote)}
        onChange={(name) => changeSource({ remote: name || null }, { primaryRemote: name || null })}
      />
      {sourceOfTruth.service !== 'marrovek' && (
        <SettingsSelectRow
          label={t('settings.cloud.branch')}
          value={sourceOfTruth.branch ?? ''}
          options={namesWith(branches, sourceOfTruth.branch)}
          onChange={(name) => changeSource({ branch: name || null }, { watchedBranch: name || null })}
        />
      )}
      <SettingsSwitchRow
        label={t('settings.cloud.backup')}
        detail={t('settings.cloud.backupDetail')}
        checked={backup.enabled}
        onChange={(enabled) => changeBackup({ enabled })}
      />
      {backup.enabled && (
        <>
          <SettingsSelectRow
            label={t('settings.cloud.backupService')}
            value={backup.service}
            options={servicesWith(backup.service)}
            onChange={(service) => changeBackup({ service, ...(service === 'marrovek' && { branch: null }) })}
          />
          <SettingsSelectRow
            label={t('settings.cloud.backupRemote')}
            value={backup.remote ?? ''}
            options={namesWith(remotes, backup.remote)}
            onChange={(name) => changeBackup({ remote: name || null })}
          />
        </>
      )}
    </>
  );
}
