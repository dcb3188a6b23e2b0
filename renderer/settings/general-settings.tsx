/*
 * Draws the general page: the language, the version of the build, whatever rows the caller adds,
 * and the arrangement of title bar and sidebar buttons. Language and version are rows with state
 * of their own, so a slow or failed request in one does not hold up the rest. The arrangements are
 * one component used twice, each time with its own actions and its own stored preference.
 */
import { useEffect, useState, type ReactNode } from 'react';
import { isSelectableAppLanguagePreference, resolveSystemLocale } from '#localization/locale-resolution.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { DesktopBuildInfo } from '#shared/desktop/desktop-build-identity.ts';
import { Select } from '#ui/kit/controls/field.tsx';
import { rightSidebarToolsSettings, titlebarActionsSettings } from '../preferences/preferences.ts';
import type { TitlebarAction } from '../window/window-feature.ts';
import { CopyButton } from '#ui/kit/controls/copy-button.tsx';
import { DesktopSettingsValueRow, SettingsPage, SettingsRow } from './settings-parts.tsx';
import { ArrangementRows } from './titlebar-actions-rows.tsx';

interface GeneralSettingsSectionProps {
  readonly desktop: DesktopBridge;
  /**
   * With an empty list, the title bar part is left out.
   */
  readonly titlebarActions: readonly TitlebarAction[];
  /** The buttons of the tools beside the documents. */
  readonly sidebarTools: readonly TitlebarAction[];
  /** What else can be set. */
  readonly children: ReactNode;
}

/**
 * The two conditions differ on purpose of the lists: one title bar action is enough for its part
 * to appear, while the sidebar part needs at least two tools, so a single tool gives no rows.
 */
export function GeneralSettingsSection(props: GeneralSettingsSectionProps): ReactNode {
  const { desktop, titlebarActions, sidebarTools, children } = props;
  const { t } = useLocalization();
  return (
    <SettingsPage title={t('settings.general.title')} detail={t('settings.general.detail')}>
      <LanguageSettingRow />
      <BuildVersionRow desktop={desktop} />
      {children}
      {titlebarActions.length > 0 && (
        <ArrangementRows
          title={t('settings.titlebar.title')}
          detail={t('settings.titlebar.detail')}
          actions={titlebarActions}
          preference={titlebarActionsSettings}
        />
      )}
      {sidebarTools.length > 1 && (
        <ArrangementRows
          title={t('settings.sidebarTools.title')}
          detail={t('settings.sidebarTools.detail')}
          actions={sidebarTools}
          preference={rightSidebarToolsSettings}
        />
      )}
    </SettingsPage>
  );
}

function LanguageSettingRow(): ReactNode {
  const { t, preference, localeDescriptors, systemLanguages, status, setLanguagePreference } =
    useLocalization();
  // Kept apart from `status`, so the message stays after the change has ended, until the next
  // valid choice clears it.
  const [failed, setFailed] = useState(false);
  const isChanging = status === 'changing';
  const systemLocale = resolveSystemLocale(systemLanguages);
  // Names the language that "system" stands for at present. If no descriptor has that locale, the
  // bare locale code is shown.
  const language = localeDescriptors.find(({ locale }) => locale === systemLocale)?.label ?? systemLocale;

  function choose(value: string): void {
    // The select is only marked as disabled and still sends changes, so a choice made during a
    // change has to be dropped here. The check of the value also narrows the plain string of the
    // option to a preference.
    if (isChanging || !isSelectableAppLanguagePreference(value)) return;
    setFailed(false);
    // The select shows `preference` and not the value picked, so nothing has to be set back here
    // after a failure.
    setLanguagePreference(value).catch(() => setFailed(true));
  }

  // Only locales marked as ready for production are offered. Each option carries its own `lang`
  // and `dir`, because its label is written in that language and not in the one of the page.
  return (
    <SettingsRow
      className="desktop-language-setting-row"
      label={t('settings.language.selectorLabel')}
      detail={isChanging && t('settings.language.changing')}
      error={failed && t('settings.language.changeFailed')}
    >
      <Select
        className="desktop-settings-select desktop-language-setting-select"
        aria-label={t('settings.language.selectorLabel')}
        value={preference}
        aria-disabled={isChanging} // a disabled one would lose the focus
        onChange={({ target }) => choose(target.value)}
      >
        <option value="system">{t('settings.language.system', { language })}</option>
        {localeDescriptors
          .filter(({ productionReady }) => productionReady)
          .map(({ locale, label, direction }) => (
            <option key={locale} value={locale} lang={locale} dir={direction}>
              {label}
            </option>
          ))}
      </Select>
    </SettingsRow>
  );
}

function BuildVersionRow({ desktop }: { readonly desktop: DesktopBridge }): ReactNode {
  const { t } = useLocalization();
  // Null until the answer is there, and for good if the request fails; the row is absent in both
  // cases.
  const [build, setBuild] = useState<DesktopBuildInfo | null>(null);
  useEffect(() => {
    // The second argument handles a failed request, which ends as a warning in the console and not
    // as an error on the page.
    desktop.getBuildInfo().then(setBuild, (error: unknown) => {
      console.warn('The version could not be read:', error);
    });
  }, [desktop]);
  if (!build) return null;
  const { channel, version, commitSha } = build;
  const label = t(`settings.build.channel.${channel}`);

  // The tooltip has the first 8 characters of the commit, the copied text the whole of it. The
  // value is held left to right, and `bdi` keeps a translated channel name from reordering the
  // version beside it.
  return (
    <DesktopSettingsValueRow
      className="desktop-build-version-row"
      label={t('settings.general.version')}
      value={
        <span data-build-channel={channel} dir="ltr">
          {version} · <bdi>{label}</bdi>
        </span>
      }
      title={t('shell.build.version.title', { channel: label, commit: commitSha.slice(0, 8), version })}
      action={
        <CopyButton
          label={t('shell.build.copy.action')}
          text={`MarroVek ${version} · ${label} (${commitSha})`}
        />
      }
    />
  );
}
