/*
 * Shows the settings for the text size and for the fonts of the interface, content, code and
 * terminal, with a preview below. It keeps no state: a choice goes out through the callback as a
 * complete preferences object, and a control shows it once the parent has rendered again with that
 * object. The font lists show what the preferences resolve to, not the stored ids.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { resolveTypography } from '#ui/appearance/typography/resolve-typography.ts';
import { TYPOGRAPHY_FONTS, type TypographyRole } from '#ui/appearance/typography/typography-fonts.ts';
import {
  withTypographyScale,
  type TypographyPreferences,
} from '#ui/appearance/typography/typography-preferences.ts';
import { TYPOGRAPHY_SCALES } from '#ui/appearance/typography/typography-scales.ts';
import { SegmentedControl } from '#ui/kit/controls/choice.tsx';
import { SettingsPage, SettingsRow, SettingsSelectRow } from './settings-parts.tsx';
import { TypographyPreview } from './typography-preview.tsx';

interface TypographySettingsViewProps {
  readonly typographyPreferences: TypographyPreferences;
  /**
   * Only handed on to the preview; no control here changes it.
   */
  readonly markdownThemeId: string;
  readonly onTypographyPreferencesChange: (preferences: TypographyPreferences) => void;
}

/**
 * Stands in the list for "no font chosen" and is not stored as a font id: choosing it writes the
 * mode "follow-theme" instead. No font for content may have this id, or it could not be chosen.
 */
const THEME_FONT = 'theme';

/** The size of all text, and its fonts. */
export function TypographySettingsView({
  typographyPreferences: typography,
  markdownThemeId,
  onTypographyPreferencesChange: onChange,
}: TypographySettingsViewProps): ReactNode {
  const { t } = useLocalization();
  // Without an override for the editor's content, the list falls back to the entry for the theme.
  const { ui, code, terminal, editorContentOverride } = resolveTypography(typography);
  // The given fields replace the old ones and the rest is kept: a new codeFontId leaves the scale
  // and the other fonts as they were. The text size goes through withTypographyScale instead.
  const change = (fields: Partial<TypographyPreferences>) => onChange({ ...typography, ...fields });
  // A font with several roles turns up in several lists, in the order of TYPOGRAPHY_FONTS. Only
  // the system font has a translated label; the others show their own.
  const fontsFor = (role: TypographyRole) =>
    TYPOGRAPHY_FONTS.filter(({ roles }) => roles.includes(role)).map(({ id, label, source }) => ({
      value: id,
      label: source === 'system' ? t('settings.typography.fonts.system') : label,
    }));

  // The labels of the sizes are looked up by the name of the scale, so a new scale also needs a
  // text under that key.
  return (
    <SettingsPage title={t('settings.typography.title')} detail={t('settings.typography.detail')}>
      <SettingsRow label={t('settings.typography.textSize.title')}>
        <SegmentedControl
          label={t('settings.typography.textSize.title')}
          value={typography.scale}
          options={TYPOGRAPHY_SCALES.map((scale) => ({
            value: scale,
            label: t(`settings.typography.textSize.scale.${scale}`),
          }))}
          onChange={(scale) => onChange(withTypographyScale(typography, scale))}
        />
      </SettingsRow>
      <SettingsSelectRow
        label={t('settings.typography.fonts.ui')}
        value={ui.id}
        options={fontsFor('ui')}
        onChange={(uiFontId) => change({ uiFontId })}
      />
      <SettingsSelectRow
        label={t('settings.typography.fonts.content')}
        value={editorContentOverride?.id ?? THEME_FONT}
        options={[{ value: THEME_FONT, label: t('settings.typography.fonts.theme') }, ...fontsFor('content')]}
        onChange={(fontId) =>
          change({
            contentFont: fontId === THEME_FONT ? { mode: 'follow-theme' } : { mode: 'explicit', fontId },
          })
        }
      />
      <SettingsSelectRow
        label={t('settings.typography.fonts.code')}
        value={code.id}
        options={fontsFor('code')}
        onChange={(codeFontId) => change({ codeFontId })}
      />
      <SettingsSelectRow
        label={t('settings.typography.fonts.terminal')}
        value={terminal.id}
        options={fontsFor('terminal')}
        onChange={(terminalFontId) => change({ terminalFontId })}
      />
      <TypographyPreview markdownThemeId={markdownThemeId} />
    </SettingsPage>
  );
}
