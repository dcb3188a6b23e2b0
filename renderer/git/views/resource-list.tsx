/*
 * Draws one labelled list of changed files, either in the working tree or from another origin, and
 * reports a click as a selection. Short lists are plain markup and long ones go through a virtual
 * list, with the same row renderer, label and keys. The selected row follows from the props, so
 * the parent has to pass the new selection back.
 */
import { useRef, type ReactNode } from 'react';
import type { GitSourceControlResource } from '#shared/git/workspace-git-status.ts';
import { useCssPixelCustomProperty } from '#ui/appearance/css-pixel-custom-property.ts';
import { useFocusOnNextRow } from '#ui/kit/hooks/use-focus-on-next-row.ts';
import { shouldVirtualizeSidebarList } from '#ui/kit/sidebar/use-virtual-sidebar-window.ts';
import { SidebarScrollArea } from '#ui/kit/sidebar/sidebar.tsx';
import { VirtualSidebarList } from '#ui/kit/sidebar/virtual-sidebar-list.tsx';
import type { WorkingFileSelection } from '../selected-change.ts';
import { ResourceRow, type WorkingTreeActions } from './resource-row.tsx';
import './resource-list.css';

interface ResourceListProps {
  readonly label: string;
  readonly resources: readonly GitSourceControlResource[];
  /** Of files outside the working tree. */
  readonly origin?: WorkingFileSelection['origin'];
  readonly selection: WorkingFileSelection | null;
  /**
   * Left out for files that cannot be staged or discarded from here, in which case the rows have
   * no buttons.
   */
  readonly actions?: WorkingTreeActions;
  readonly disabled?: boolean;
  readonly onSelect: (selection: WorkingFileSelection) => void;
}

/** Changed files. A long list mounts only the rows in view. */
export function ResourceList({
  label,
  resources,
  origin,
  selection,
  actions,
  disabled = false,
  onSelect,
}: ResourceListProps): ReactNode {
  const frame = useRef<HTMLDivElement>(null);
  // The virtual list has to know the height of a row before it mounts it, so the size comes from
  // the style sheet's property and cannot drift from it.
  const rowSize = useCssPixelCustomProperty(frame, '--desktop-sidebar-virtual-row-size', 34);
  // The selector has to match the class on the outer element of ResourceRow.
  const keepFocus = useFocusOnNextRow(frame, '.git-resource-row'); // a file that was staged leaves the list
  // The path alone is not enough, as a file that was staged and then changed again can be listed
  // twice. If a.md is selected with staged true, only its staged row is marked. For files of
  // another origin staged has no meaning and is not compared.
  const isSelected = (resource: GitSourceControlResource): boolean =>
    selection?.path === resource.path &&
    selection.origin === origin &&
    (origin !== undefined || selection.staged === resource.staged);
  // With an origin, staged is reported as false whatever the resource says. Without one, the
  // origin key is left out instead of being set to undefined.
  const select = ({ path, status, staged, submodule }: GitSourceControlResource): void =>
    onSelect({ path, status, submodule, staged: !origin && staged, ...(origin && { origin }) });
  const renderRow = (resource: GitSourceControlResource): ReactNode => (
    <ResourceRow
      resource={resource}
      selected={isSelected(resource)}
      actions={actions}
      disabled={disabled}
      onSelect={select}
    />
  );
  return (
    <div ref={frame} className="git-resource-list" {...keepFocus}>
      {shouldVirtualizeSidebarList(resources.length) ? (
        <VirtualSidebarList
          ariaLabel={label}
          items={resources}
          rowSize={rowSize}
          getKey={({ id }) => id}
          renderRow={renderRow}
        />
      ) : (
        <SidebarScrollArea>
          <ul aria-label={label}>
            {resources.map((resource) => (
              <li key={resource.id}>{renderRow(resource)}</li>
            ))}
          </ul>
        </SidebarScrollArea>
      )}
    </div>
  );
}
