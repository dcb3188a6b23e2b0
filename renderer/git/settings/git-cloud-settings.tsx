/*
 * Shows the settings page for how a project is synchronised and whether it is connected to the
 * cloud service. `GitCloudSettingsSection` decides from the state of source control whether there
 * is anything to set; `ProjectSync` then joins the project's configuration with that state. The
 * configuration comes from `useProjectConfiguration`, and the form's changes go back through its
 * `change`. The state of source control comes in through `git` and is only read here, apart from
 * the button that refreshes it.
 */
import { RefreshCw } from 'lucide-react';
import type { ReactNode } from 'react';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from '#ui/kit/controls/button.tsx';
import { CopyButton } from '#ui/kit/controls/copy-button.tsx';
import {
  DesktopSettingsSubsection,
  DesktopSettingsValueRow,
  SettingsPage,
} from '../../settings/settings-parts.tsx';
import { ProjectSyncSettingsForm } from './project-sync-settings-form.tsx';
import { useProjectConfiguration, type ProjectConfigurationPort } from './use-project-configuration.ts';

/** What source control knows of the project. */
export interface GitCloudPort {
  /**
   * Null until it has been read, which the page shows as "reading"; `isRepo: false` is a finding
   * and has a text of its own.
   */
  readonly status: {
    readonly isRepo: boolean;
    readonly branches: readonly string[];
    readonly remotes: readonly string[];
    /** Its home is there, whether somebody has set that or not. */
    readonly isInCloud: boolean;
  } | null;
  readonly loading: boolean;
  /**
   * Takes precedence over `status`: while it is set, the page shows the failure even if an earlier
   * status is there.
   */
  readonly error: string | null;
  readonly refresh: () => void;
  /** The remote whose address is the cloud service. */
  readonly cloudRemote: CloudRemote | null;
}

interface CloudRemote {
  readonly name: string;
  readonly host: string;
  /** What the address leads to. */
  readonly kind: 'access-point' | 'scope' | 'project';
  /**
   * Shown under the label that `LOCATOR_LABELS` has for the `kind`.
   */
  readonly displayId: string;
  /** `shown` leaves out secrets such as a token. */
  readonly address: { readonly raw: string; readonly shown: string };
}

/**
 * Indexed with the `kind` of a remote, so a new kind needs an entry here or the lookup no longer
 * type-checks.
 */
const LOCATOR_LABELS = {
  'access-point': 'settings.cloud.accessKey',
  scope: 'settings.cloud.projectScope',
  project: 'settings.cloud.project',
} as const;

interface GitCloudSettingsSectionProps {
  readonly desktop: ProjectConfigurationPort;
  readonly rootPath: string;
  readonly git: GitCloudPort;
  /**
   * When false, the connection is hidden whatever the configuration says.
   */
  readonly cloudEnabled: boolean;
}

/**
 * The cases are asked in order: a failure, a repository, and then either a folder without one or a
 * status still to come. Loading alone replaces nothing; it only disables the refresh button, so
 * the form stays in place while the state is read again.
 */
export function GitCloudSettingsSection(props: GitCloudSettingsSectionProps): ReactNode {
  const { git } = props;
  const { t } = useLocalization();
  const { status, loading, error } = git;
  return (
    <SettingsPage
      title={t('settings.cloud.title')}
      detail={t('settings.cloud.detail')}
      action={
        <IconButton
          label={t('common.action.refresh')}
          icon={<RefreshCw size={14} strokeWidth={1.75} />}
          disabled={loading}
          onClick={git.refresh}
        />
      }
    >
      {error !== null ? (
        <p className="desktop-utility-empty danger" role="alert">
          {explainFailure(error, t)}
        </p>
      ) : status?.isRepo ? (
        <ProjectSync {...props} status={status} />
      ) : (
        <p className="desktop-utility-empty">
          {t(status ? 'settings.git.notRepository' : 'settings.git.reading')}
        </p>
      )}
    </SettingsPage>
  );
}

/**
 * `status` is passed beside `git` because the caller has already ruled out null, which the type of
 * `git.status` still allows.
 */
function ProjectSync({
  desktop,
  rootPath,
  cloudEnabled,
  git: { cloudRemote },
  status,
}: GitCloudSettingsSectionProps & { readonly status: NonNullable<GitCloudPort['status']> }): ReactNode {
  const { t } = useLocalization();
  // `config` can be missing, and then the form is left out. The error is shown independently of
  // it, so both can be on the page together.
  const { config, error, change } = useProjectConfiguration(rootPath, desktop);
  // Until somebody sets it, the configuration says "github". A project that is there has its home there.
  const configured = config?.sync.sourceOfTruth.service ?? 'github';
  // Only "github" is reinterpreted, and only for a project in the cloud; another configured
  // service stays as it is. A missing configuration counts as "github" too, so a cloud project is
  // recognised before its configuration is there.
  const service = configured === 'github' && status.isInCloud ? 'marrovek' : configured;
  // Either use is enough. A project that synchronises with another service but has its backup
  // enabled and sent to the cloud still gets to see the connection.
  const usesCloud =
    cloudEnabled &&
    (service === 'marrovek' || (config?.backup.enabled && config.backup.service === 'marrovek'));
  // The connection depends on `usesCloud` and not on the form, so it can appear without a
  // configuration. "Connected" means that a remote with the cloud's address was found; nothing is
  // contacted here. The row displays the `shown` address while its button copies the `raw` one, so
  // what is copied can contain a token that the page does not display.
  return (
    <>
      {config && (
        <ProjectSyncSettingsForm
          config={config}
          service={service}
          remotes={status.remotes}
          branches={status.branches}
          cloudEnabled={cloudEnabled}
          onChange={change}
        />
      )}
      {error !== null && (
        <p className="desktop-utility-empty danger" role="alert">
          {explainFailure(error, t)}
        </p>
      )}
      {usesCloud && (
        <DesktopSettingsSubsection title={t('settings.cloud.connectionTitle')}>
          <DesktopSettingsValueRow
            label={t('settings.cloud.status')}
            value={t(cloudRemote ? 'settings.cloud.connected' : 'settings.shared.notConfigured')}
            {...(cloudRemote && { tone: 'success' })}
          />
          {cloudRemote && (
            <>
              <DesktopSettingsValueRow label={t('settings.cloud.remote')} value={cloudRemote.name} />
              <DesktopSettingsValueRow label={t('settings.cloud.host')} value={cloudRemote.host} />
              <DesktopSettingsValueRow
                label={t(LOCATOR_LABELS[cloudRemote.kind])}
                value={cloudRemote.displayId}
                monospace
              />
              <DesktopSettingsValueRow
                label={t('settings.cloud.connectionUrl')}
                value={cloudRemote.address.shown}
                monospace
                action={<CopyButton label={t('settings.cloud.copyUrl')} text={cloudRemote.address.raw} />}
              />
            </>
          )}
        </DesktopSettingsSubsection>
      )}
    </>
  );
}
