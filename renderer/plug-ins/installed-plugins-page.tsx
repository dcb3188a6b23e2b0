/*
 * Shows the viewer packs in a snapshot, each with a button to remove it, and one button to install
 * a pack from a file. Installing and removing run through the hook for pack actions, whose busy
 * value locks all buttons here while something runs and whose feedback appears above the list.
 * Usable packs come first, sorted by label; those that can't be used follow with their reason.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import type { ViewerPackContributionSnapshot } from '#shared/plug-ins/viewer-pack-records.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { EmptyState } from '#ui/kit/controls/empty-state.tsx';
import { SettingsPage, SettingsRow } from '../settings/settings-parts.tsx';
import { nameFormats } from './name-formats.ts';
import { describePluginsFeedback, usePackActions } from './use-pack-actions.ts';
import type { ViewerPackPort } from './viewer-packs.ts';

interface InstalledPluginsPageProps {
  readonly packs: ViewerPackPort;
  readonly snapshot: ViewerPackContributionSnapshot;
}

/** The packs of the user, which can be removed here. Another version is installed over the one that is there. */
export function InstalledPluginsPage({ packs, snapshot }: InstalledPluginsPageProps): ReactNode {
  const { t, locale } = useLocalization();
  // busy is null, 'install' or the id of the pack being removed.
  const { busy, feedback, install, remove } = usePackActions(packs);
  const { contributions, unusable } = snapshot;
  // With base sensitivity, "alpha" and "Álpha" compare as equal in most languages. Such packs keep
  // their order in the snapshot, as the sort is stable.
  const byLabel = new Intl.Collator(locale, { sensitivity: 'base' });
  // Unusable packs count too, so a user who has nothing else still gets the list, where they can
  // be removed.
  const isEmpty = contributions.length + unusable.length === 0;
  // Stands in one place at a time: in the empty state, or else at the head of the page.
  const installButton = (
    <Button disabled={busy !== null} onClick={install}>
      {t(busy === 'install' ? 'plugins.installing' : 'plugins.installFromFile')}
    </Button>
  );
  // An action on one pack disables the button of every pack, but only the row whose id equals busy
  // says that it is removing. An unusable pack passes its id as the name.
  const removeButton = (pluginId: string, name: string) => (
    <Button
      tone="quiet"
      disabled={busy !== null}
      aria-label={t('plugins.removeNamed', { name: bidiIsolate(name) })}
      onClick={() => remove(pluginId, name)}
    >
      {t(busy === pluginId ? 'plugins.removing' : 'plugins.remove')}
    </Button>
  );
  // A failure is announced at once as an alert; other feedback waits politely as a status.
  const isFailure = feedback?.code === 'operation-failed';
  return (
    <SettingsPage
      title={t('plugins.section.installed')}
      detail={t('plugins.installedDetail')}
      action={!isEmpty && installButton}
    >
      {feedback && (
        <p
          className={isFailure ? 'desktop-utility-empty danger' : 'desktop-utility-empty'}
          role={isFailure ? 'alert' : 'status'}
        >
          {describePluginsFeedback(feedback, t)}
        </p>
      )}
      {isEmpty && (
        <EmptyState
          title={t('plugins.noneInstalled')}
          description={t('plugins.pickFiles')}
          action={installButton}
        />
      )}
      {contributions
        .toSorted((one, other) => byLabel.compare(one.label, other.label))
        .map(({ pluginId, label, publisher, version, formats }) => (
          <SettingsRow
            key={pluginId}
            label={<bdi>{label}</bdi>}
            detail={
              <>
                <bdi>{publisher}</bdi>
                {` · ${version}`}
                <br />
                {nameFormats(formats.flatMap(({ extensions }) => extensions))}
              </>
            }
          >
            {removeButton(pluginId, label)}
          </SettingsRow>
        ))}
      {unusable.map(({ pluginId, reason }) => (
        <SettingsRow key={pluginId} label={<bdi>{pluginId}</bdi>} error={t(`plugins.unusable.${reason}`)}>
          {removeButton(pluginId, pluginId)}
        </SettingsRow>
      ))}
    </SettingsPage>
  );
}
