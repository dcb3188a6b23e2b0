import { expect, test } from 'vitest';
import type { DataNode } from '../../core/data-node.ts';
import { findDocumentByName } from './find-document-by-name.ts';

test('a document is found in the last of very many folders', async () => {
  const folders = Array.from({ length: 1_500 }, (_, index) => `plants/${index}`);
  const describe = (path: string, type: DataNode['type']): DataNode => ({
    id: path,
    path,
    name: path.split('/').at(-1)!,
    type,
  });
  const listChildren = async (folder: string | null) => {
    if (folder === 'plants') return folders.map((path) => describe(path, 'folder'));
    return folder === folders.at(-1) ? [describe(`${folder}/rose.md`, 'markdown')] : [];
  };
  expect(await findDocumentByName({ listChildren }, ['plants'], 'rose')).toBe('plants/1499/rose.md');
});
