import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { usePreference } from '../preferences/preference.ts';
import { titlebarActionsSettings } from '../preferences/preferences.ts';
import { placeTitlebarAction } from '../preferences/titlebar-actions-settings.ts';
import type { TitlebarActionName } from '../window/titlebar/titlebar-actions.tsx';
import { DesktopSettingsSubsection, SettingsSelectRow } from './settings-parts.tsx';

const HIDDEN = 'hidden';

/** Which buttons the title bar has, and in which order. */
export function TitlebarActionsRows({
  actions,
}: {
  /** Only those that are available in this window. */
  readonly actions: readonly TitlebarActionName[];
}): ReactNode {
  const { t } = useLocalization();
  const settings = usePreference(titlebarActionsSettings);
  const shownIds = settings.order.filter((id) => actions.some((action) => action.id === id));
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
          value={settings.enabled[id] === true ? String(shownIds.indexOf(id)) : HIDDEN}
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
