import { useCallback, useEffect, useMemo, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { EditorPaneMenuContribution } from '../../viewers/pane-menu/editor-pane-menu-contribution.tsx';
import type { EditorFindCommand } from '../../viewers/find/editor-find-contract.ts';
import type { EditorInput } from './editor-group.ts';
import { EditorPaneCrashBoundary } from './editor-pane-crash-boundary.tsx';
import { EditorPane, type EditorPaneProps } from './editor-pane.tsx';

/** How a document tells its pane about its search and its menu items. */
export interface EditorPaneReports {
  readonly onFindCommandChange: (command: EditorFindCommand | null) => void;
  readonly onMenuContributionChange: (contribution: EditorPaneMenuContribution | null) => void;
}

/** The same for all panes of a window. */
export interface CommonEditorPaneProps extends Pick<EditorPaneProps, 'fileDrop' | 'emptySlot'> {
  /** Draws the document of an editor. */
  readonly renderDocument: (editor: EditorInput, reports: EditorPaneReports) => ReactNode;
  readonly onOpenExternal: (resource: string) => void;
  readonly onFocusPane: (paneId: string) => void;
}

type ContainedPaneProps = Omit<
  EditorPaneProps,
  'editorLabel' | 'findCommand' | 'menuContribution' | 'onActivate' | 'onOpenExternal' | 'children'
>;

interface EditorPaneContainerProps extends CommonEditorPaneProps, ContainedPaneProps {
  /** Null while the pane is empty. */
  readonly editor: EditorInput | null;
}

/** Binds a pane to the editor that it shows. */
export function EditorPaneContainer({
  editor,
  renderDocument,
  onOpenExternal,
  onFocusPane,
  ...contained
}: EditorPaneContainerProps): ReactNode {
  const { pane } = contained;
  const { t } = useLocalization();
  const [findCommand, setFindCommand] = useState<EditorFindCommand | null>(null);
  useFindFromFiles(contained.active ? findCommand : null);
  const [menuContribution, reportMenuContribution] = useMenuContribution(editor?.resource ?? null);
  const reports = useMemo(
    () => ({ onFindCommandChange: setFindCommand, onMenuContributionChange: reportMenuContribution }),
    [reportMenuContribution],
  );
  return (
    <EditorPane
      {...contained}
      editorLabel={editor?.label ?? null}
      findCommand={findCommand}
      menuContribution={menuContribution}
      onActivate={() => onFocusPane(pane.id)}
      onOpenExternal={editor && (() => onOpenExternal(editor.resource))}
    >
      {editor && (
        <EditorPaneCrashBoundary failureTitle={t('shared-ui.preview.crashed')} resetKey={editor.resource}>
          {renderDocument(editor, reports)}
        </EditorPaneCrashBoundary>
      )}
    </EditorPane>
  );
}

/** Whoever has just chosen a file looks for something in it at once, while the focus is still in the list of files. */
function useFindFromFiles(command: EditorFindCommand | null): void {
  useEffect(() => {
    if (!command) return;
    const onKeyDown = (event: KeyboardEvent): void => {
      const isInFiles = event.target instanceof Element && event.target.matches('[role="treeitem"]');
      if (isInFiles && !event.defaultPrevented && command.openWithKey(event)) event.preventDefault();
    };
    addEventListener('keydown', onKeyDown);
    return () => removeEventListener('keydown', onKeyDown);
  }, [command]);
}

/** What the document adds to the menu; nothing once the pane shows another one. */
function useMenuContribution(resource: string | null) {
  const [menu, setMenu] = useState<{
    readonly resource: string | null;
    readonly contribution: EditorPaneMenuContribution;
  } | null>(null);
  const report = useCallback(
    (contribution: EditorPaneMenuContribution | null) => setMenu(contribution && { resource, contribution }),
    [resource],
  );
  return [menu?.resource === resource ? menu.contribution : null, report] as const;
}
