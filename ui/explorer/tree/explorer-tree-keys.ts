import type { KeyboardEvent } from 'react';
import { isEditable } from './explorer-clipboard-keys.ts';
import type { ExplorerVisibleModel, ExplorerVisibleNodeRow } from './explorer-visible-model.ts';

interface TreeState {
  readonly model: ExplorerVisibleModel;
  readonly expandedPaths: ReadonlySet<string>;
  readonly activeIndex: number | null;
  readonly direction: 'ltr' | 'rtl';
}

type KeyTarget =
  | { readonly kind: 'all' }
  | { readonly kind: 'select'; readonly row: ExplorerVisibleNodeRow }
  | { readonly kind: 'toggle'; readonly row: ExplorerVisibleNodeRow; readonly expanded: boolean };

/** What an arrow key, Home, End or Ctrl+A does from the focused row, or from the active one when none has the focus. */
export function findExplorerKeyTarget(event: KeyboardEvent, state: TreeState): KeyTarget | null {
  const { model, expandedPaths, activeIndex, direction } = state;
  const { rows, pathToIndex } = model;
  if (isEditable(event.target)) return null;
  if ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'a') return { kind: 'all' };
  const focused = (event.target as Element).closest<HTMLElement>('[data-explorer-path]')?.dataset[
    'explorerPath'
  ];
  const current = (focused === undefined ? null : (pathToIndex.get(focused) ?? null)) ?? activeIndex;
  const row = current === null ? undefined : rows[current];

  const find = (from: number, step: 1 | -1): KeyTarget | null => {
    for (let index = Math.min(Math.max(from, 0), rows.length - 1); rows[index]; index += step) {
      const candidate = rows[index];
      if (candidate?.kind === 'node') return { kind: 'select', row: candidate };
    }
    return null;
  };
  const forward = direction === 'ltr' ? 'ArrowRight' : 'ArrowLeft';
  const back = direction === 'ltr' ? 'ArrowLeft' : 'ArrowRight';
  switch (event.key) {
    case 'Home':
      return find(0, 1);
    case 'End':
      return find(rows.length - 1, -1);
    case 'ArrowDown':
      return find((current ?? -1) + 1, 1) ?? find(rows.length - 1, -1);
    case 'ArrowUp':
      return current === null ? find(0, 1) : (find(current - 1, -1) ?? find(0, 1));
    case forward:
    case back: {
      if (row?.kind !== 'node') return null;
      const isExpanded = expandedPaths.has(row.path);
      if (row.node.type === 'folder' && isExpanded === (event.key === back)) {
        return { kind: 'toggle', row, expanded: !isExpanded };
      }
      if (event.key === forward) return find(row.index + 1, 1) ?? { kind: 'select', row };
      const parent = row.parentPath === null ? undefined : pathToIndex.get(row.parentPath);
      return parent === undefined ? null : find(parent, -1);
    }
    default:
      return null;
  }
}
