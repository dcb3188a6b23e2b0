/*
 * Narrows the access rows by kind, state and search words; a row has to pass all three.
 */
import { holdsWords } from '#ui/core/holds-words.ts';
import type { CloudAccessRow } from './access-model.ts';
import type { CloudAccessFilterKind } from './access-texts.ts';

export type CloudAccessState = 'all' | 'active' | 'inactive';

interface CloudAccessFilter {
  readonly kind: CloudAccessFilterKind;
  readonly state: CloudAccessState;
  readonly query: string;
  readonly textOf: (row: CloudAccessRow) => string;
}

/** Each word of the query has to occur, in any order. */
export function filterCloudAccessRows(
  rows: readonly CloudAccessRow[],
  { kind, state, query, textOf }: CloudAccessFilter,
): readonly CloudAccessRow[] {
  return rows.filter((row) => {
    const { kind: ownKind, status } = row.accessPoint;
    if (kind !== 'all' && ownKind !== kind) return false;
    // Everything that is not `ready` counts as inactive, whatever the reason. A ready row asked
    // for as `inactive` compares true with false and is dropped.
    if (state !== 'all' && (status.kind === 'ready') !== (state === 'active')) return false;
    return holdsWords(textOf(row), query);
  });
}
