/*
 * Builds the menu of a pane from three sources: the pane's own actions, the search of its document
 * and the view items that the document contributes. A segmented control and the icon buttons share
 * one row, and the other items follow below it. How the menu closes depends on what was chosen:
 * the icon buttons close it before they act, while the segmented control closes it only after a
 * press of the pointer and stays open for the keyboard.
 */
import { Columns2, ExternalLink, Search, X } from 'lucide-react';
import type { KeyboardEvent, ReactNode, RefObject } from 'react';
import { flushSync } from 'react-dom';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type {
  EditorPaneMenuContribution,
  EditorPaneMenuSegmentedControl,
} from '../../viewers/pane-menu/editor-pane-menu-contribution.tsx';
import type { EditorFindCommand } from '../../viewers/find/editor-find-contract.ts';
import { AnchoredMenu } from '../../kit/overlays/anchored-menu.tsx';
import { EditorViewItems } from '../../viewers/pane-menu/editor-view-items.tsx';
import { DesktopMenuIconButton } from '../../kit/overlays/desktop-menu.tsx';

export interface EditorPaneMenuProps {
  readonly anchorRef: RefObject<HTMLElement | null>;
  readonly open: boolean;
  readonly editorLabel: string | null;
  readonly findCommand: EditorFindCommand | null;
  /**
   * Null while the document contributes nothing, which leaves only the row of buttons.
   */
  readonly menuContribution: EditorPaneMenuContribution | null;
  readonly onCloseMenu: () => void;
  readonly onClosePane: () => void;
  readonly onSplitPane: () => void;
  readonly onOpenExternal: (() => void) | null;
}

const EDITOR_PANE_MENU_MAX_HEIGHT = 360;

/** What can be done with a pane, and with the document in it. */
export function EditorPaneMenu(props: EditorPaneMenuProps): ReactNode {
  const { open, anchorRef, editorLabel, findCommand, menuContribution, onCloseMenu, onOpenExternal } = props;
  const { t } = useLocalization();
  const items = menuContribution?.viewItems ?? [];
  // The segmented control is drawn in the row of buttons, so its kind is kept out of the list
  // below.
  const segmented = items.find((item) => item.kind === 'segmented');
  const others = items.filter((item) => item.kind !== 'segmented');
  // The menu is told to close before the action runs, so an action that opens something or moves
  // the focus comes last.
  const close = (run: () => void) => () => {
    onCloseMenu();
    run();
  };
  /** The text in which somebody was writing may have gone with the view. What they type on must not choose in the menu. */
  const closeAfterPress = (): void => {
    // The close must be rendered before the focus is checked. Without `flushSync` React might
    // render it later, and the check would still see the focus as it was with the menu open.
    flushSync(onCloseMenu);
    // A focused button reacts to the space bar and the enter key, so what is typed next would open
    // the menu again.
    if (document.activeElement === anchorRef.current) anchorRef.current?.blur();
  };
  // Actions that do not apply become null or false here and are filtered out below. Closing the
  // pane is always offered.
  const actions = [
    findCommand && { id: 'find', label: t('editor.find.label'), icon: Search, run: findCommand.open },
    onOpenExternal && {
      id: 'external',
      label: t('editor.openDefaultApp'),
      icon: ExternalLink,
      run: onOpenExternal,
    },
    editorLabel !== null && {
      id: 'split',
      label: t('editor.panes.splitPane'),
      icon: Columns2,
      run: props.onSplitPane,
    },
    { id: 'close', label: t('editor.panes.closePane'), icon: X, run: props.onClosePane },
  ].filter((action) => action !== null && action !== false);

  return (
    <AnchoredMenu
      open={open}
      anchorRef={anchorRef}
      onDismiss={onCloseMenu}
      boundarySelector=".desktop-editor-split-view"
      className="desktop-editor-pane-menu"
      elevation="compact"
      alignment="center"
      placementPreference="below"
      preferredWidth={editorPaneMenuWidth({
        segmentedControl: segmented,
        hasSecondaryActions: others.length > 0,
        buttons: actions.length,
      })}
      preferredMaxHeight={EDITOR_PANE_MENU_MAX_HEIGHT}
      ariaLabel={
        editorLabel === null
          ? t('editor.panes.actions')
          : t('editor.panes.actionsFor', { name: bidiIsolate(editorLabel) })
      }
    >
      <div className="desktop-editor-pane-menu-primary-actions">
        {segmented && <EditorPaneMenuSegmentGroup item={segmented} onDismiss={closeAfterPress} />}
        <div className="desktop-editor-pane-menu-end-actions">
          {segmented && <span className="desktop-editor-pane-menu-action-divider" aria-hidden />}
          {actions.map(({ id, label, icon: Icon, run }) => (
            <DesktopMenuIconButton
              key={id}
              className={`desktop-editor-pane-menu-primary-action desktop-editor-pane-menu-${id}-action`}
              role="menuitem"
              label={label}
              icon={<Icon size={15} strokeWidth={1.75} aria-hidden />}
              onClick={close(run)}
            />
          ))}
        </div>
      </div>
      {others.length > 0 && <EditorViewItems items={others} onDismiss={onCloseMenu} />}
    </AnchoredMenu>
  );
}

/** As narrow as the row of buttons, unless there are items with words. */
function editorPaneMenuWidth({
  segmentedControl,
  hasSecondaryActions,
  buttons,
}: {
  readonly segmentedControl: EditorPaneMenuSegmentedControl | undefined;
  readonly hasSecondaryActions: boolean;
  readonly buttons: number;
}): number {
  if (hasSecondaryActions) return 220;
  // Each button takes 32 pixels and each segment 31; the rest is a fixed allowance. Four buttons
  // alone need 4 * 32 + 12 = 140, and with three segments beside them 128 + 22 + 93 = 243.
  return buttons * 32 + (segmentedControl ? 22 + segmentedControl.options.length * 31 : 12);
}

function EditorPaneMenuSegmentGroup({
  item,
  onDismiss,
}: {
  readonly item: EditorPaneMenuSegmentedControl;
  readonly onDismiss: () => void;
}): ReactNode {
  const { label, options, value, setValue } = item;
  const onKeyDown = (event: KeyboardEvent<HTMLElement>, index: number): void => {
    // Any other key gives undefined and is left to the menu around this group.
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (step === undefined) return;
    event.preventDefault();
    // The arrow has been used up here, so handlers further up must not move the focus a second
    // time.
    event.stopPropagation();
    // Adding the length keeps the sum from going negative: left from index 0 of three gives (0 - 1
    // + 3) % 3 = 2, and right from 2 gives 0.
    const next = (index + step + options.length) % options.length;
    // Finds the button by its position, so the group may contain nothing but the buttons, in the
    // order of the options.
    (event.currentTarget.parentElement?.children[next] as HTMLElement | undefined)?.focus({
      preventScroll: true,
    });
    // Moving the focus chooses at once, as in a group of radio buttons, and the menu stays open
    // for further steps.
    setValue(options[next]!.id);
  };
  return (
    <div className="desktop-editor-pane-menu-segmented-control" role="group" aria-label={label}>
      {options.map((option, index) => (
        <button
          key={option.id}
          type="button"
          role="menuitemradio"
          className="desktop-editor-pane-menu-segment"
          aria-label={option.label}
          title={option.label}
          aria-checked={option.id === value}
          onClick={({ detail }) => {
            setValue(option.id);
            // `detail` counts the presses of a pointer and is 0 for a click made with the
            // keyboard, so enter or space chooses without closing the menu.
            if (detail > 0) onDismiss(); // whoever uses the mouse writes on at once
          }}
          onKeyDown={(event) => onKeyDown(event, index)}
        >
          {option.icon}
        </button>
      ))}
    </div>
  );
}
