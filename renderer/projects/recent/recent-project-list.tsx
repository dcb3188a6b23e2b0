/*
 * Lists the recent projects as rows, each with a button to open it and one to remove it. The
 * component keeps no project state: the parent says by path which row is opening, being removed or
 * dragged, and gets clicks and drags back through callbacks. The list element's ref is shared by
 * the scroll state, which styles the lower edge, and by the focus handling.
 */
import { Folder, X } from 'lucide-react';
import { useRef, type DragEvent, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { prepareProjectRootDrag } from '../project-root-drag.ts';
import { WindowInlineLoading } from '../../window/window-loaders.tsx';
import { useFocusOnNextRow } from '#ui/kit/hooks/use-focus-on-next-row.ts';
import { DesktopMenuIconButton, DesktopMenuItem } from '#ui/kit/overlays/desktop-menu.tsx';
import { useScrollEdgeState } from '#ui/kit/scrolling/use-scroll-edge-state.ts';
import {
  formatProjectParentPath,
  formatRecentProjectTime,
  getProjectDisplayLabel,
  type RecentProjectItem,
} from './recent-projects.ts';

interface RecentProjectListProps {
  readonly items: readonly RecentProjectItem[];
  /**
   * Blocks opening and dragging in all rows at once, whatever the cause.
   */
  readonly busy: boolean;
  /**
   * Compared with each row's path; null matches no row. The same holds for the two paths below.
   */
  readonly openingPath: string | null;
  readonly removingPath: string | null;
  readonly draggingPath: string | null;
  readonly onOpen: (path: string) => void;
  /**
   * Gets the whole item, while onOpen needs just the path.
   */
  readonly onRemove: (item: RecentProjectItem) => void;
  readonly onDragStart: (event: DragEvent, item: RecentProjectItem) => void;
  readonly onDragEnd: () => void;
}

export function RecentProjectList(props: RecentProjectListProps): ReactNode {
  const { items, busy, openingPath, removingPath, draggingPath } = props;
  const { t, formatRelativeTime } = useLocalization();
  const list = useRef<HTMLDivElement>(null);
  const { atBottom } = useScrollEdgeState(list);
  // The selector has to match the class of the row wrapper below, or the hook finds no rows to
  // move the focus between.
  const keepFocus = useFocusOnNextRow(list, '.onboarding-project-row-wrap');
  // One element serves both places: the end of a row that opens and the remove button of a row
  // that goes. It has no visible text, only a label for screen readers.
  const loader = <WindowInlineLoading label={null} ariaLabel={t('onboarding.status.opening')} />;
  return (
    <div
      ref={list}
      className="onboarding-project-list"
      data-mv-scrollbar="menu"
      data-scroll-at-bottom={atBottom}
      {...keepFocus}
    >
      {items.map((item) => {
        // The id is the key of the row, but all comparisons of state go by localPath.
        const { id, localPath, lastOpenedAt } = item;
        // Used for the visible text and, isolated for direction, in the label of the remove
        // button, so that a right-to-left name does not disturb the sentence around it.
        const label = getProjectDisplayLabel(item, t('onboarding.projects.untitled'));
        // Can be empty, and then the row has no detail line. It is shown left to right in every
        // language, since it is a path.
        const parent = formatProjectParentPath(localPath);
        const isOpening = openingPath === localPath;
        // Exempts this row's remove button from busy: it stays enabled with a loader and
        // aria-busy, while the remove buttons of the other rows are disabled.
        const isRemoving = removingPath === localPath;
        // The remove button stands next to the row's button and not inside it, so a click on it
        // does not also open the project. Entering the row with the pointer already prepares the
        // drag, before it is known whether one follows.
        return (
          <div
            key={id}
            className={joinClassNames(
              'onboarding-project-row-wrap',
              isRemoving && 'is-removing',
              draggingPath === localPath && 'is-dragging',
            )}
          >
            <DesktopMenuItem
              className="onboarding-project-row"
              role="button"
              icon={<Folder size={16} strokeWidth={1.75} />}
              label={<bdi>{label}</bdi>}
              detail={
                parent !== '' && (
                  <bdi dir="ltr" title={localPath}>
                    {parent}
                  </bdi>
                )
              }
              trailing={isOpening ? loader : formatRecentProjectTime(lastOpenedAt, t, formatRelativeTime)}
              disabled={busy}
              aria-busy={isOpening || undefined}
              title={localPath}
              draggable={!busy}
              onClick={() => props.onOpen(localPath)}
              onPointerEnter={() => prepareProjectRootDrag(localPath)}
              onDragStart={(event) => props.onDragStart(event, item)}
              onDragEnd={props.onDragEnd}
            />
            <DesktopMenuIconButton
              className="onboarding-project-remove"
              data-row-action="remove"
              label={t('onboarding.projects.removeFor', { project: bidiIsolate(label) })}
              title={t('onboarding.projects.removeHint')}
              disabled={busy && !isRemoving}
              aria-busy={isRemoving || undefined}
              icon={isRemoving ? loader : <X size={13} strokeWidth={1.75} aria-hidden />}
              onClick={() => props.onRemove(item)}
            />
          </div>
        );
      })}
    </div>
  );
}
