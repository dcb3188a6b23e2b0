/*
 * Translates a key press in the tree into a description of what should happen, without carrying it
 * out. The row to start from is settled first; then the key picks all entries, another row to
 * select, a folder to open or close, or an action on the entry. Typed characters go to typedName,
 * which answers with a row index. Null means that the key does nothing here.
 */
import type { KeyboardEvent } from 'react';
import { isEditable } from './explorer-clipboard-keys.ts';
import type { ExplorerVisibleModel, ExplorerVisibleNodeRow } from './explorer-visible-model.ts';
import type { TypedName } from './typed-name.ts';

interface TreeState {
  readonly model: ExplorerVisibleModel;
  readonly expandedPaths: ReadonlySet<string>;
  readonly activeIndex: number | null;
  readonly direction: 'ltr' | 'rtl';
  readonly typedName: TypedName;
}

/** What the user wants to do with an entry, with a key of its own. */
export type ExplorerNodeAction = 'rename' | 'delete';

type KeyTarget =
  | { readonly kind: 'all' }
  | { readonly kind: 'select'; readonly row: ExplorerVisibleNodeRow }
  | { readonly kind: 'toggle'; readonly row: ExplorerVisibleNodeRow; readonly expanded: boolean }
  | { readonly kind: 'act'; readonly row: ExplorerVisibleNodeRow; readonly action: ExplorerNodeAction };

/** What a key does from the focused row, or from the active one when none has the focus. */
export function findExplorerKeyTarget(event: KeyboardEvent, state: TreeState): KeyTarget | null {
  const { model, expandedPaths, activeIndex, direction, typedName } = state;
  const { rows, pathToIndex } = model;
  if (isEditable(event.target)) return null;
  const hasModifier = event.ctrlKey || event.metaKey || event.altKey;
  if ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'a') return { kind: 'all' };
  const focused = (event.target as Element).closest<HTMLElement>('[data-explorer-path]')?.dataset[
    'explorerPath'
  ];
  // A focused path that the model does not hold falls back to the active row too.
  const current = (focused === undefined ? null : (pathToIndex.get(focused) ?? null)) ?? activeIndex;
  const row = current === null ? undefined : rows[current];

  const find = (from: number, step: 1 | -1): KeyTarget | null => {
    // The start is clamped to the list, and rows that stand for no entry are passed over. With no
    // rows the index is -1, rows[-1] is undefined and the result is null.
    for (let index = Math.min(Math.max(from, 0), rows.length - 1); rows[index]; index += step) {
      const candidate = rows[index];
      if (candidate?.kind === 'node') return { kind: 'select', row: candidate };
    }
    return null;
  };
  const act = (action: ExplorerNodeAction): KeyTarget | null =>
    row?.kind === 'node' && !row.node.workspaceFolderRoot ? { kind: 'act', row, action } : null;
  const forward = direction === 'ltr' ? 'ArrowRight' : 'ArrowLeft';
  const back = direction === 'ltr' ? 'ArrowLeft' : 'ArrowRight';
  switch (event.key) {
    case 'Home':
      return find(0, 1);
    case 'End':
      return find(rows.length - 1, -1);
    case 'ArrowDown':
      // With no current row this starts at 0. When only rows without an entry follow, the second
      // search goes back from the end to the last entry.
      return find((current ?? -1) + 1, 1) ?? find(rows.length - 1, -1);
    case 'ArrowUp':
      return current === null ? find(0, 1) : (find(current - 1, -1) ?? find(0, 1));
    case forward:
    case back: {
      if (row?.kind !== 'node') return null;
      const isExpanded = expandedPaths.has(row.path);
      // True for an open folder with the back key and for a closed one with the forward key. In
      // the other two cases the selection moves: from an open folder to the next row, from a
      // closed one up to its parent.
      if (row.node.type === 'folder' && isExpanded === (event.key === back)) {
        return { kind: 'toggle', row, expanded: !isExpanded };
      }
      if (event.key === forward) return find(row.index + 1, 1) ?? { kind: 'select', row };
      const parent = row.parentPath === null ? undefined : pathToIndex.get(row.parentPath);
      return parent === undefined ? null : find(parent, -1);
    }
    case 'F2':
      return act('rename');
    case 'Delete':
      return act('delete');
    default: {
      // Named keys such as 'Enter' have more than one character and fail the pattern, and so does
      // a space.
      if (hasModifier || !/^\S$/u.test(event.key)) return null; // no letter
      const named = typedName.type(event.key, rows, current ?? -1, event.timeStamp);
      return named === null ? null : find(named, 1);
    }
  }
}
