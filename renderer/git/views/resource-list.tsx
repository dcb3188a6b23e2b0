import { useLayoutEffect, useRef, type FocusEvent, type ReactNode, type RefObject } from 'react';
import type { GitSourceControlResource } from '#shared/git/workspace-git-status.ts';
import { useCssPixelCustomProperty } from '#ui/appearance/css-pixel-custom-property.ts';
import { focusQuietly } from '#ui/kit/overlays/focus.ts';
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
  const rowSize = useCssPixelCustomProperty(frame, '--desktop-sidebar-virtual-row-size', 34);
  const keepFocus = useFocusOnNextRow(frame);
  const isSelected = (resource: GitSourceControlResource): boolean =>
    selection?.path === resource.path &&
    selection.origin === origin &&
    (origin !== undefined || selection.staged === resource.staged);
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

/** A file that was staged leaves the list. The keys then go on with the row that takes its place. */
function useFocusOnNextRow(frame: RefObject<HTMLElement | null>) {
  const last = useRef<{ readonly index: number; readonly action: string | undefined } | null>(null);
  useLayoutEffect(() => {
    const focused = document.activeElement;
    const isLost = focused === document.body || focused?.matches('.git-resource-list > ol');
    if (!last.current || !isLost) return;
    const { index, action } = last.current;
    const row = listRows(frame.current).at(index) ?? listRows(frame.current).at(-1);
    const button = action && row?.querySelector<HTMLElement>(`[data-row-action="${action}"]`);
    const next = button || row?.querySelector('button');
    if (next) focusQuietly(next);
  });
  return {
    onFocus({ target }: FocusEvent<HTMLElement>): void {
      const row = target.closest<HTMLElement>('.git-resource-row');
      last.current = row && {
        index: listRows(frame.current).indexOf(row),
        action: target.dataset['rowAction'],
      };
    },
    onBlur: () => void (last.current = null),
  };
}

function listRows(frame: HTMLElement | null): readonly HTMLElement[] {
  return [...(frame?.querySelectorAll<HTMLElement>('.git-resource-row') ?? [])];
}
