/*
 * Gives each action a select by which the user puts it in a place or hides it. The arrangement is
 * read from the preference, and a change writes a new arrangement back to it, so the other rows
 * follow.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { usePreference, type Preference } from '../preferences/preference.ts';
import {
  arrangeTitlebarActions,
  placeTitlebarAction,
  type TitlebarActionsSettings,
} from '../preferences/titlebar-actions-settings.ts';
import type { TitlebarAction } from '../window/window-feature.ts';
import { DesktopSettingsSubsection, SettingsSelectRow } from './settings-parts.tsx';

/**
 * Shares the option values with the places, which are written in digits, so the two can't be
 * confused.
 */
const HIDDEN = 'hidden';

interface ArrangementRowsProps {
  readonly title: string;
  readonly detail: string;
  /** Only those that are available in this window. */
  readonly actions: readonly Pick<TitlebarAction, 'id' | 'label'>[];
  readonly preference: Preference<TitlebarActionsSettings>;
}

/** Which of several things show, and in which order. */
export function ArrangementRows({ title, detail, actions, preference }: ArrangementRowsProps): ReactNode {
  const { t } = useLocalization();
  const settings = usePreference(preference);
  const shownIds = arrangeTitlebarActions(actions, settings).map(({ id }) => id);
  // Places count from 0 in the values and from 1 in the labels. With two actions shown, the values
  // are 0, 1 and hidden, and the first two are labelled with the numbers 1 and 2.
  const options = [
    ...shownIds.map((_, place) => ({
      value: String(place),
      label: t('settings.titlebar.place', { number: place + 1 }),
    })),
    { value: HIDDEN, label: t('settings.titlebar.hidden') },
  ];
  return (
    <DesktopSettingsSubsection title={title} detail={detail}>
      {actions.map(({ id, label }) => (
        <SettingsSelectRow
          key={id}
          label={label}
          value={settings.enabled[id] === false ? HIDDEN : String(shownIds.indexOf(id))}
          options={options}
          onChange={(value) => {
            // Turns the option back into a place: hidden becomes null, and the text 0 becomes the
            // number 0, the first place. The shownIds go along because the places on offer were
            // counted from them.
            const place = value === HIDDEN ? null : Number(value);
            preference.set(placeTitlebarAction(settings, { id, place, shownIds }));
          }}
        />
      ))}
    </DesktopSettingsSubsection>
  );
}
