import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { usePreference } from '../preferences/preference.ts';
import { titlebarActionsSettings } from '../preferences/preferences.ts';
import { arrangeTitlebarActions, placeTitlebarAction } from '../preferences/titlebar-actions-settings.ts';
import type { TitlebarAction } from '../window/window-feature.ts';
import { DesktopSettingsSubsection, SettingsSelectRow } from './settings-parts.tsx';

const HIDDEN = 'hidden';

/** Which buttons the title bar has, and in which order. */
export function TitlebarActionsRows({
  actions,
}: {
  /** Only those that are available in this window. */
  readonly actions: readonly TitlebarAction[];
}): ReactNode {
  const { t } = useLocalization();
  const settings = usePreference(titlebarActionsSettings);
  const shownIds = arrangeTitlebarActions(actions, settings).map(({ id }) => id);
  const options = [
    ...shownIds.map((_, place) => ({
      value: String(place),
      label: t('settings.titlebar.place', { number: place + 1 }),
    })),
    { value: HIDDEN, label: t('settings.titlebar.hidden') },
  ];
  return (
    <DesktopSettingsSubsection title={t('settings.titlebar.title')} detail={t('settings.titlebar.detail')}>
      {actions.map(({ id, label }) => (
        <SettingsSelectRow
          key={id}
          label={label}
          value={settings.enabled[id] === false ? HIDDEN : String(shownIds.indexOf(id))}
          options={options}
          onChange={(value) => {
            const place = value === HIDDEN ? null : Number(value);
            titlebarActionsSettings.set(placeTitlebarAction(settings, { id, place, shownIds }));
          }}
        />
      ))}
    </DesktopSettingsSubsection>
  );
}
