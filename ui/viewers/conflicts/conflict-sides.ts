import { createStateStore } from '../../core/state-store.ts';
import type { ConflictBlock, ConflictChoice } from './conflict-markers.ts';

/**
 * Whose text stands first between git's marks. Where somebody merges, it is the user's; a pull puts the user's commits on top
 * of what the others have, so there it comes second. Source control knows what git is at; null when that is nothing.
 */
export const conflictSides = createStateStore<{ readonly mine: ConflictChoice | null }>({ mine: null });

/** What git writes when text comes back that was put aside. */
const PUT_ASIDE = 'Stashed changes';

export function findMySide(
  mine: ConflictChoice | null,
  { theirsLabel }: ConflictBlock,
): ConflictChoice | null {
  return theirsLabel === PUT_ASIDE ? 'theirs' : mine;
}
