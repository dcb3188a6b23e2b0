/*
 * Shows the first step of creating an entry, a popover in which its kind is chosen. The folder
 * comes first, then the main entries in the order given, one of which can be a submenu with
 * further kinds. A click only reports the kind through `onSelectKind`; creating and closing are up
 * to the caller. The icon of a kind is exported, as the naming dialog shows it as well.
 */
import { FilePlus } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { EntryKind } from '../workspace/entry-names.ts';
import type { FileIconThemeId } from '../../kit/file-icons/file-icon-model.ts';
import { FileGlyphIcon } from '../../kit/file-icons/file-icons.tsx';
import { DesktopMenuItem, DesktopMenuSeparator } from '../../kit/overlays/desktop-menu.tsx';
import { DesktopSubmenu } from '../../kit/overlays/desktop-submenu.tsx';
import { getCreateEntryOption, getCreateEntryOptions, type CreateEntryOption } from './entry-kind-catalog.ts';
import { ExplorerPopover } from './explorer-popover.tsx';
import type { CreateEntryDraft } from './use-entry-draft.ts';

interface CreateEntryMenuProps {
  readonly draft: CreateEntryDraft;
  /** "customFiles" is the submenu. */
  readonly mainEntries: readonly (EntryKind | 'customFiles')[];
  /**
   * May be empty; the submenu is then left out, even if `mainEntries` names it.
   */
  readonly submenuItemKinds: readonly EntryKind[];
  readonly fileIconTheme: FileIconThemeId;
  readonly onCancel: () => void;
  readonly onSelectKind: (kind: EntryKind) => void;
}

const CREATE_MENU_WIDTH = 200;

/** The menu of things to create in a folder. */
export function CreateEntryMenu(props: CreateEntryMenuProps): ReactNode {
  const { submenuItemKinds, fileIconTheme, onCancel, onSelectKind } = props;
  // Tells where the popover is attached, and through its placement also which launcher opened it.
  const { anchor } = props.draft;
  const { t } = useLocalization();
  // Opened from the sidebar, the menu is at least as wide as its launcher: an anchor of 260 gives
  // 260, one of 150 gives 200. Its first item is not focused then.
  const isSidebarLauncher = anchor.placement === 'auto-end';
  // Filtered before the separator is decided on, so that a lone "customFiles" without kinds leaves
  // no line with nothing below it.
  const mainEntries = props.mainEntries.filter(
    (entry) => entry !== 'customFiles' || submenuItemKinds.length > 0,
  );

  // Shared by the menu and its submenu, so a kind looks and acts the same in both. The kind is the
  // key, so it must not occur twice in one list.
  const renderOption = (option: CreateEntryOption): ReactNode => (
    <DesktopMenuItem
      key={option.kind}
      icon={<EntryKindIcon option={option} theme={fileIconTheme} />}
      label={t(option.label)}
      onClick={() => onSelectKind(option.kind)}
    />
  );
  return (
    <ExplorerPopover
      anchor={anchor}
      width={isSidebarLauncher ? Math.max(CREATE_MENU_WIDTH, anchor.width) : CREATE_MENU_WIDTH}
      ariaLabel={t('workspace.node.createNew')}
      id={isSidebarLauncher ? 'desktop-sidebar-create-menu' : undefined}
      data-sidebar-launcher={isSidebarLauncher || undefined}
      focusFirstItem={!isSidebarLauncher}
      onCancel={onCancel}
    >
      {renderOption(getCreateEntryOption('folder'))}
      {mainEntries.length > 0 && <DesktopMenuSeparator />}
      {mainEntries.map((entry) =>
        entry === 'customFiles' ? (
          <DesktopSubmenu
            key={entry}
            icon={<FilePlus size={15} strokeWidth={1.75} />}
            label={t('workspace.node.customFiles')}
            ariaLabel={t('workspace.node.createCustomFile')}
          >
            {getCreateEntryOptions(submenuItemKinds).map(renderOption)}
          </DesktopSubmenu>
        ) : (
          renderOption(getCreateEntryOption(entry))
        ),
      )}
    </ExplorerPopover>
  );
}

export function EntryKindIcon({
  option: { kind, example },
  theme,
}: {
  readonly option: CreateEntryOption;
  readonly theme: FileIconThemeId;
}): ReactNode {
  // There is no file yet, so the example name of the kind stands in for one when the glyph is
  // chosen.
  return <FileGlyphIcon name={example} type={kind} size={15} theme={theme} />;
}
