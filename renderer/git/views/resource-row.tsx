/*
 * Draws one changed file: its icon, name, folder and letter, with buttons beside it for what can
 * be done with it. Which buttons appear depends on the resource and on whether the interface knows
 * staging. The row changes nothing itself; it passes its resource to the callbacks it was given
 * and waits for new props.
 */
import { Plus, Undo2, Minus, Check } from 'lucide-react';
import { memo, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { isReadableName } from '#shared/git/readable-name.ts';
import type { GitSourceControlResource } from '#shared/git/workspace-git-status.ts';
import { useAppearance } from '#ui/appearance/appearance-root-provider.tsx';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { IconButton } from '#ui/kit/controls/button.tsx';
import { FileGlyphIcon } from '#ui/kit/file-icons/file-icons.tsx';
import { SidebarRow } from '#ui/kit/sidebar/sidebar.tsx';
import { describeResourcePath, splitPath } from '../resource-paths.ts';
import './resource-row.css';

/** What can be done with a file of the working tree. */
export interface WorkingTreeActions {
  readonly onStage: (resource: GitSourceControlResource) => void;
  readonly onUnstage: (resource: GitSourceControlResource) => void;
  /**
   * Asked for from the row directly. Any question to the user before files are lost is up to the
   * receiver.
   */
  readonly onDiscard: (resource: GitSourceControlResource) => void;
  /** Else only conflicts are marked as resolved, and staged files are changed like any others. */
  readonly knowsStaging: boolean;
}

interface ResourceRowProps {
  /**
   * The same object goes back unchanged through onSelect and the actions, so the receiver has its
   * path, status and staged flag at hand.
   */
  readonly resource: GitSourceControlResource;
  readonly selected: boolean;
  /** Absent for what is not in the working tree, such as files that a pull would bring. */
  readonly actions?: WorkingTreeActions | undefined;
  readonly disabled: boolean;
  readonly onSelect: (resource: GitSourceControlResource) => void;
}

/** Does not draw again while the list scrolls. */
export const ResourceRow = memo(function ResourceRow({
  resource,
  selected,
  actions,
  disabled,
  onSelect,
}: ResourceRowProps): ReactNode {
  const { t } = useLocalization();
  const { fileIconTheme } = useAppearance();
  // Name and folder are shown as separate isolated pieces, so that a right-to-left folder does not
  // reorder the file name. A file at the top has an empty folder, and that piece is then left out.
  const { name, folder } = splitPath(resource.path);
  // Used in the labels of the buttons, where the path stands inside a translated sentence. The
  // isolating marks become part of the accessible name, which the browser tests have to spell out.
  const path = bidiIsolate(resource.path);
  const { staged, conflict, submodule, deletedBy } = resource;
  // A file whose name is not readable can still be selected, but it gets no buttons, and its
  // tooltip and description say why.
  const isReadable = isReadableName(resource.path);
  // Names the last part of a translation key. A deletedBy of 'me' gives 'deletedByMe', another
  // value gives 'deletedByOthers', and without deletedBy the status itself is used. A new status
  // therefore needs a text under source-control.diff.change.
  const kind = deletedBy ? (`deletedBy${deletedBy === 'me' ? 'Me' : 'Others'}` as const) : resource.status;
  // The buttons sit beside SidebarRow and not in it, so pressing one does not also select the
  // file. A staged file offers just unstage if staging is known; without staging it is treated
  // like a changed one and offers discard. A conflict offers only to be marked as resolved, in
  // both modes, and that runs through onStage. An unstaged submodule can be staged but not
  // discarded, so in simple mode it has no button. The coloured letter is hidden from screen
  // readers, which get the kind of change in words from the description.
  return (
    <div className="git-resource-row" data-staged={staged}>
      <SidebarRow
        active={selected}
        title={isReadable ? describeResourcePath(resource) : t('source-control.diff.unreadableName')}
        icon={<FileGlyphIcon name={name} theme={fileIconTheme} />}
        label={
          <>
            <bdi>{name}</bdi>
            {deletedBy && (
              <span className="git-resource-folder">{t(`source-control.diff.change.${kind}`)}</span>
            )}
            {folder !== '' && <bdi className="git-resource-folder">{folder}</bdi>}
          </>
        }
        meta={
          <span
            className={joinClassNames('git-resource-letter', resource.status)}
            data-letter={resource.status === 'untracked' ? 'A' : resource.letter} // as in the list of files
            aria-hidden
          />
        }
        aria-description={t(
          isReadable ? `source-control.diff.change.${kind}` : 'source-control.diff.unreadableName',
        )}
        onClick={() => onSelect(resource)}
      />
      {actions && isReadable && (
        <div className="git-resource-actions">
          {staged && actions.knowsStaging ? (
            <IconButton
              data-row-action="stage"
              title={t('source-control.action.unstage')}
              label={t('source-control.action.unstagePath', { path })}
              icon={<Minus size={14} strokeWidth={1.75} />}
              disabled={disabled}
              onClick={() => actions.onUnstage(resource)}
            />
          ) : (
            <>
              {!conflict && !submodule && (
                <IconButton
                  className="danger"
                  data-row-action="discard"
                  title={t('source-control.action.discard')}
                  label={t('source-control.action.discardPath', { path })}
                  icon={<Undo2 size={14} strokeWidth={1.75} />}
                  disabled={disabled}
                  onClick={() => actions.onDiscard(resource)}
                />
              )}
              {(conflict || actions.knowsStaging) && (
                <IconButton
                  data-row-action="stage"
                  title={t(conflict ? 'source-control.action.markResolved' : 'source-control.action.stage')}
                  label={t(
                    conflict ? 'source-control.action.markResolvedPath' : 'source-control.action.stagePath',
                    { path },
                  )}
                  icon={
                    conflict ? <Check size={14} strokeWidth={1.75} /> : <Plus size={14} strokeWidth={1.75} />
                  }
                  disabled={disabled}
                  onClick={() => actions.onStage(resource)}
                />
              )}
            </>
          )}
        </div>
      )}
    </div>
  );
});
