/*
 * Works out which marks a row shows from state kept for the whole tree, and compares two such
 * results. The sources hold paths; each row gets plain booleans from them, so a row whose booleans
 * stay equal need not be drawn again when the selection or the drop target changes elsewhere.
 */
import { liesInOneOf } from './explorer-drop-rules.ts';

/** Where a drop would land; a path of null is the root. */
type ExplorerRowDropState = {
  readonly rowPath: string | null;
  /** Into the row's folder, or beside the row. */
  readonly mode: 'folder' | 'parent';
  readonly valid: boolean;
} | null;

export interface ExplorerRowStateSources {
  readonly activePath: string | null;
  readonly selectedPaths: ReadonlySet<string>;
  readonly cutPaths: ReadonlySet<string>;
  readonly loadingPaths: ReadonlySet<string>;
  readonly draggedPaths: ReadonlySet<string>;
  readonly dropTarget: ExplorerRowDropState;
}

/** All that can change in a row while its entry stays the same. */
export interface ExplorerRowInteractionState {
  readonly active: boolean;
  readonly selected: boolean;
  readonly cut: boolean;
  readonly loading: boolean;
  readonly dragging: boolean;
  readonly dropOver: boolean;
  readonly dropParentOver: boolean;
  readonly dropInvalid: boolean;
}

export function selectExplorerRowInteraction(
  path: string,
  sources: ExplorerRowStateSources,
): ExplorerRowInteractionState {
  // A drop target on another row counts as none. At most one of the three drop flags below is
  // true.
  const drop = sources.dropTarget?.rowPath === path ? sources.dropTarget : null;
  return {
    active: sources.activePath === path,
    selected: sources.selectedPaths.has(path),
    cut: sources.cutPaths.has(path) || liesInOneOf(path, sources.cutPaths),
    loading: sources.loadingPaths.has(path),
    dragging: sources.draggedPaths.has(path),
    dropOver: drop !== null && drop.valid && drop.mode === 'folder',
    dropParentOver: drop !== null && drop.valid && drop.mode === 'parent',
    dropInvalid: drop !== null && !drop.valid,
  };
}

export function equalExplorerRowInteraction(
  one: ExplorerRowInteractionState,
  other: ExplorerRowInteractionState,
): boolean {
  // Enough because the values are booleans and both objects have the same keys; a set or an object
  // among them would count as changed with each new instance.
  const names = Object.keys(one) as (keyof ExplorerRowInteractionState)[];
  return names.every((name) => one[name] === other[name]);
}
