/*
 * Draws the page for file visibility and for the places of entries in the create menu. The switch
 * and the selects write at once, but the exclude patterns are a draft that is stored when the
 * field loses focus, the page unmounts or the window goes away. The draft remembers which stored
 * text it started from, so a change made elsewhere replaces it.
 */
import { RotateCcw } from 'lucide-react';
import { useEffect, useEffectEvent, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { Field, TextArea } from '#ui/kit/controls/field.tsx';
import { placeInCreateNewMenu } from '#ui/explorer/entry-actions/create-new-menu-settings.ts';
import { CREATE_ENTRY_KIND_CATALOG } from '#ui/explorer/entry-actions/entry-kind-catalog.ts';
import { DEFAULT_EXCLUDE_PATTERNS, parseExcludePatterns } from '#ui/core/files-visibility.ts';
import { usePreference } from '../preferences/preference.ts';
import {
  createNewMenuSettings,
  experimentalSettings,
  filesVisibilitySettings,
} from '../preferences/preferences.ts';
import {
  DesktopSettingsSubsection,
  SettingsPage,
  SettingsSelectRow,
  SettingsSwitchRow,
} from './settings-parts.tsx';

export function FilesSettingsSection(): ReactNode {
  const { t } = useLocalization();
  const settings = usePreference(filesVisibilitySettings);
  // Joined to one string so that two lists can be compared by content; arrays would differ by
  // identity even with the same patterns.
  const current = settings.excludePatterns.join('\n');
  const [{ text, basedOn }, setPending] = useState({ text: current, basedOn: current });
  // Setting state while rendering makes React render again before anything is shown. When the
  // stored patterns change, the draft gives way to them; since `basedOn` then equals `current`,
  // this does not repeat.
  if (basedOn !== current) setPending({ text: current, basedOn: current });
  const patterns = parseExcludePatterns(text);
  const save = (excludePatterns: readonly string[]) => filesVisibilitySettings.set({ excludePatterns });
  const apply = (): void => {
    // Compares the parsed patterns, not the raw text, so a draft that parses to the stored list
    // writes nothing. With 'drafts' stored, the text 'drafts\nold' differs and is saved as two
    // patterns.
    if (patterns.join('\n') !== current) save(patterns);
  };
  // Sees the values of the latest render although the effect below is set up once. A plain closure
  // would keep the first draft and write that at the end.
  const applyAtEnd = useEffectEvent(apply);
  // Whoever closes the settings has finished, too, or their window.
  useEffect(() => {
    const end = (): void => applyAtEnd();
    addEventListener('pagehide', end);
    // On unmount the listener goes first, then the draft is stored a last time.
    return () => {
      removeEventListener('pagehide', end);
      end();
    };
  }, []);

  return (
    <SettingsPage
      className="desktop-files-settings-section"
      title={t('settings.files.title')}
      detail={t('settings.files.detail')}
    >
      <SettingsSwitchRow
        label={t('settings.files.showHidden')}
        checked={settings.showHiddenFiles}
        onChange={(showHiddenFiles) => filesVisibilitySettings.set({ showHiddenFiles })}
      />
      <div className="desktop-settings-pattern-editor">
        <Field
          label={t('settings.files.excludePatterns')}
          hint={t('settings.files.patternCount', { count: patterns.length })}
        >
          <TextArea
            rows={6}
            dir="ltr"
            value={text}
            spellCheck={false}
            onChange={({ target }) => setPending({ text: target.value, basedOn: current })}
            onBlur={apply}
          />
        </Field>
        <div className="desktop-settings-pattern-editor-footer">
          <Button
            leadingIcon={<RotateCcw size={13} strokeWidth={1.75} aria-hidden />}
            onClick={() => {
              // Needed beside the save: if the stored list already equals the defaults, `current`
              // does not change, and only this line discards what was typed.
              setPending({ text: DEFAULT_EXCLUDE_PATTERNS.join('\n'), basedOn: current });
              save(DEFAULT_EXCLUDE_PATTERNS);
            }}
          >
            {t('common.action.reset')}
          </Button>
        </div>
      </div>
      <DesktopSettingsSubsection
        title={t('settings.files.createMenu.title')}
        detail={t('settings.files.createMenu.detail')}
      >
        <CreateNewMenuRows />
      </DesktopSettingsSubsection>
    </SettingsPage>
  );
}

/**
 * The order of the choices, and the order in which a kind is looked up in the menu.
 */
const PLACEMENTS = ['main', 'submenu', 'hidden'] as const;

function CreateNewMenuRows(): ReactNode {
  const { t } = useLocalization();
  const menu = usePreference(createNewMenuSettings);
  const { enableZodirAdozFiles } = usePreference(experimentalSettings);
  const options = PLACEMENTS.map((value) => ({ value, label: t(`settings.files.createMenu.${value}`) }));
  // While the experimental setting is off, this kind gets no row; its stored place is not touched
  // here.
  const kinds = CREATE_ENTRY_KIND_CATALOG.filter(({ kind }) => enableZodirAdozFiles || kind !== 'zodiradoz');
  // The menu keeps a list of kinds per place, so the value is the first place whose list has the
  // kind. A kind that is in none of them shows as 'hidden'.
  return kinds.map(({ kind }) => (
    <SettingsSelectRow
      key={kind}
      label={t(`workspace.node.kind.${kind}`)}
      value={PLACEMENTS.find((place) => (menu[place] as readonly string[]).includes(kind)) ?? 'hidden'}
      options={options}
      onChange={(placement) => createNewMenuSettings.set(placeInCreateNewMenu(menu, { kind, placement }))}
    />
  ));
}
