/*
 * Lists the kinds of entry that can be created and reports the chosen one. Folder comes first,
 * then the content of settings.main in its given order. The value 'customFiles' in that list is no
 * kind but marks where the submenu goes. Choosing a kind only calls onSelectKind; nothing is
 * created here. CreateEntryDialog uses EntryKindIcon too, so both show the same icon for a kind.
 */
import { FilePlus } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { EntryKind } from '../data-workspace/entry-names.ts';
import type { FileIconThemeId } from '../file-icons/file-icon-model.ts';
import { FileGlyphIcon } from '../file-icons/file-icons.tsx';
import { ContextMenu } from '../overlays/context-menu.tsx';
import { DesktopMenuItem, DesktopMenuSeparator } from '../overlays/desktop-menu.tsx';
import { DesktopSubmenu } from '../overlays/desktop-submenu.tsx';
import type { CreateNewMenuSettings } from './create-new-menu-settings.ts';
import { CREATE_ENTRY_KIND_CATALOG } from './entry-kind-catalog.ts';
import type { MenuPoint } from './menu-point.ts';

interface CreateEntryMenuProps {
  readonly point: MenuPoint;
  readonly settings: CreateNewMenuSettings;
  readonly fileIconTheme: FileIconThemeId;
  readonly onCancel: () => void;
  readonly onSelectKind: (kind: EntryKind) => void;
}

/** The menu of things to create in a folder. */
export function CreateEntryMenu(props: CreateEntryMenuProps): ReactNode {
  const { point, settings, fileIconTheme, onCancel, onSelectKind } = props;
  const { t } = useLocalization();
  const renderKind = (kind: EntryKind): ReactNode => (
    <DesktopMenuItem
      key={kind}
      icon={<EntryKindIcon kind={kind} theme={fileIconTheme} />}
      label={t(`workspace.node.kind.${kind}`)}
      onClick={() => onSelectKind(kind)}
    />
  );
  // False when there is nothing to put in it. React renders nothing for false, so 'customFiles' in
  // settings.main then leaves no empty submenu behind.
  const customFiles = settings.submenu.length > 0 && (
    <DesktopSubmenu
      key="customFiles"
      icon={<FilePlus size={15} strokeWidth={1.75} />}
      label={t('workspace.node.customFiles')}
      ariaLabel={t('workspace.node.createCustomFile')}
    >
      {settings.submenu.map(renderKind)}
    </DesktopSubmenu>
  );
  return (
    <ContextMenu
      point={point}
      ariaLabel={t('workspace.node.createNew')}
      preferredWidth={200}
      onDismiss={onCancel}
    >
      {renderKind('folder')}
      <DesktopMenuSeparator />
      {settings.main.map((entry) => (entry === 'customFiles' ? customFiles : renderKind(entry)))}
    </ContextMenu>
  );
}

export function EntryKindIcon({
  kind,
  theme,
}: {
  readonly kind: EntryKind;
  readonly theme: FileIconThemeId;
}): ReactNode {
  // The icon is looked up by a sample name, such as 'a.csv' for csv. A folder is not in the
  // catalogue, so it gets an empty name and is told apart by its type alone.
  const example = CREATE_ENTRY_KIND_CATALOG.find((known) => known.kind === kind)?.example;
  return <FileGlyphIcon name={example ?? ''} type={kind} size={15} theme={theme} />;
}
