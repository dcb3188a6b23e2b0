/*
 * Shows the row for choosing a theme, with buttons that open the theme folder and create a theme,
 * and below it whatever went wrong. The catalog supplies the themes, the diagnostics and an error;
 * the choice itself lives with the caller, who passes the requested and the effective id and hears
 * of changes through onSubThemeChange. The two ids can differ, and both the list of problems and
 * the picker allow for that.
 */
import { FolderOpen, Plus } from 'lucide-react';
import type { ReactNode } from 'react';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { PageMessageId } from '#localization/message-ids.ts';
import type { ColorMode } from '#shared/appearance/sub-theme-first-paint.ts';
import { getRootThemeDefinition } from '#ui/appearance/root-theme.ts';
import { listSelectableSubThemes } from '#ui/appearance/sub-theme-catalog.ts';
import type { ThemePackCatalog } from '#ui/appearance/use-theme-pack-catalog.ts';
import { Button, IconButton } from '#ui/kit/controls/button.tsx';
import { Select } from '#ui/kit/controls/field.tsx';
import { SettingsRow } from './settings-parts.tsx';

interface ThemePackSettingsProps {
  readonly catalog: ThemePackCatalog;
  readonly rootThemeId: string;
  readonly requestedSubThemeId: string;
  readonly effectiveSubThemeId: string;
  /** Why the requested theme doesn't show. */
  readonly reasonKey?: PageMessageId | undefined;
  readonly effectiveColorMode: ColorMode;
  readonly onSubThemeChange: (subThemeId: string) => void;
  /** Only given while the user's font overrides the font of the theme. */
  readonly onUseThemeContentFont?: (() => void) | undefined;
}

/** Chooses a theme, and creates new ones. */
export function ThemePackSettings(props: ThemePackSettingsProps): ReactNode {
  const { catalog, requestedSubThemeId, reasonKey, onSubThemeChange, onUseThemeContentFont } = props;
  const { t } = useLocalization();

  async function addTheme(): Promise<void> {
    // A new theme is chosen at once, but only if the catalog reports it as created and gives its
    // id; otherwise the choice stays as it was.
    const { created, themeId } = await catalog.createTheme();
    if (created && themeId) onSubThemeChange(themeId);
  }

  const { subThemes, diagnostics } = catalog.snapshot;
  // Falls back to the id, since a requested theme that the catalog doesn't have has no name to
  // show.
  const requested = subThemes.find(({ id }) => id === requestedSubThemeId)?.name ?? requestedSubThemeId;
  // The reason for the requested theme comes first, then the catalog's diagnostics. One source can
  // have several messages, so the list below builds its keys from source and text together.
  const problems = [
    ...(reasonKey ? [{ source: requested, text: t(reasonKey) }] : []),
    ...diagnostics.map(({ source, message }) => ({ source, text: explainFailure(message, t) })),
  ];
  const { palette } = getRootThemeDefinition(props.rootThemeId);
  return (
    <div className="desktop-theme-settings-section">
      <SettingsRow
        label={t('settings.appearance.themes.pack')}
        detail={palette.kind === 'adaptive' && t(`settings.appearance.themes.${props.effectiveColorMode}`)}
      >
        <div className="desktop-theme-pack-controls">
          <ThemePackPicker {...props} />
          <IconButton
            className="desktop-theme-pack-icon-action"
            label={t('settings.appearance.themes.openFolder')}
            icon={<FolderOpen size={14} strokeWidth={1.75} />}
            onClick={() => void catalog.openDirectory()}
          />
          <IconButton
            className="desktop-theme-pack-icon-action"
            label={t('settings.appearance.themes.add')}
            icon={<Plus size={14} strokeWidth={1.75} />}
            onClick={() => void addTheme()}
          />
        </div>
      </SettingsRow>
      {onUseThemeContentFont && (
        <div className="desktop-theme-font-override" role="status">
          <span>{t('settings.appearance.themes.contentFontOverride')}</span>
          <Button onClick={onUseThemeContentFont}>{t('settings.appearance.themes.useThemeFont')}</Button>
        </div>
      )}
      {catalog.error !== null && (
        <p className="desktop-utility-empty danger desktop-theme-settings-error" role="alert">
          {explainFailure(catalog.error, t)}
        </p>
      )}
      {problems.length > 0 && (
        <ul
          className="desktop-theme-settings-diagnostics"
          aria-label={t('settings.appearance.themes.diagnostics')}
        >
          {problems.map(({ source, text }) => (
            <li key={`${source}\n${text}`}>
              <strong>{source}</strong>: {text}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

/** A select, or just the name when there is only one theme. */
function ThemePackPicker(props: ThemePackSettingsProps): ReactNode {
  const { rootThemeId, requestedSubThemeId, effectiveSubThemeId, effectiveColorMode } = props;
  const { subThemes } = props.catalog.snapshot;
  const { t } = useLocalization();
  // What can be chosen depends on the root theme, its allowed targets and the colour mode, so the
  // list has to be worked out again when one of them changes.
  const selectable = listSelectableSubThemes(
    props.catalog.snapshot,
    rootThemeId,
    effectiveColorMode,
    getRootThemeDefinition(rootThemeId).allowedTargets,
  );
  // With none or one to choose from, a select would offer no choice. If the effective theme isn't
  // in the list, its id is shown in place of the name.
  if (selectable.length < 2) {
    const effective = selectable.find(({ id }) => id === effectiveSubThemeId);
    return <span className="desktop-settings-value-text">{effective?.name ?? effectiveSubThemeId}</span>;
  }
  // A requested theme in the list is the selected one. One that the catalog knows but can't offer
  // here gives way to the effective theme. One that it doesn't know does too, and an extra option
  // names it as missing. With b and c on offer, b effective and an unknown a requested, the select
  // stands on b and lists a, b and c.
  const isSelectable = selectable.some(({ id }) => id === requestedSubThemeId);
  const isKnown = subThemes.some(({ id }) => id === requestedSubThemeId);
  return (
    <Select
      className="desktop-settings-select desktop-theme-pack-select"
      aria-label={t('settings.appearance.themes.pack')}
      value={isSelectable ? requestedSubThemeId : effectiveSubThemeId}
      onChange={({ target }) => props.onSubThemeChange(target.value)}
    >
      {!isSelectable && !isKnown && (
        <option value={requestedSubThemeId}>
          {t('settings.appearance.themes.missing', { id: requestedSubThemeId })}
        </option>
      )}
      {selectable.map(({ id, name }) => (
        <option key={id} value={id}>
          {name}
        </option>
      ))}
    </Select>
  );
}
