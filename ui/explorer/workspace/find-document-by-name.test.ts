/*
 * Checks the search by name against a port that lists at most 1,000 folders a call and throws when
 * 'gone' comes first.
 */
import { expect, test } from 'vitest';
import type { DataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import { findDocumentByName } from './find-document-by-name.ts';

test('a document is found in the last of very many folders, also beside a project that has gone', async () => {
  const describe = (path: string, type: DataNode['type']): DataNode => ({
    id: path,
    path,
    name: path.split('/').at(-1)!,
    type,
  });
  const inside: Record<string, readonly DataNode[]> = {
    plants: Array.from({ length: 3_000 }, (_, index) => describe(`plants/${index}`, 'folder')),
    'plants/2999': [describe('plants/2999/rose.md', 'markdown')],
  };
  // Of the 3,000 folders in 'plants' a call takes 1,000, so 'plants/2999' is reached only by the
  // third call on that level.
  const listFolders: DataPort['listFolders'] = async (folders, most) => {
    if (folders[0] === 'gone') throw new Error('The drive does not answer.');
    return folders
      .slice(0, 1_000)
      .map((path) => ({ entries: (inside[path] ?? []).slice(0, most), moreFollow: false }));
  };
  // The failed call counts as one empty folder, and 'plants' is asked next.
  expect(await findDocumentByName({ listFolders }, ['gone', 'plants'], 'rose')).toBe('plants/2999/rose.md');
  expect(await findDocumentByName({ listFolders }, ['plants'], 'lily')).toBeNull();
});
