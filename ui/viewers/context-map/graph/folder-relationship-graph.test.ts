import { expect, test, vi } from 'vitest';
import type { DataNode } from '../../../core/data-node.ts';
import { loadFolderRelationshipGraph } from './folder-relationship-graph.ts';
import { buildFolderRelationshipProjection } from './folder-relationship-projection.ts';

const ROOT: DataNode = { id: 'root', name: 'Garden', path: '', type: 'folder' };

/** Holds these texts by their paths; a text of null can't be read. */
function createFolder(texts: Readonly<Record<string, string | null>>) {
  const listChildren = vi.fn(async (folder: string | null): Promise<readonly DataNode[]> => {
    const prefix = folder === null ? '' : `${folder}/`;
    const names = Object.keys(texts)
      .filter((path) => path.startsWith(prefix))
      .map((path) => path.slice(prefix.length).split('/'));
    return [...new Map(names.map(([name, ...rest]) => [name!, rest.length > 0]))].map(([name, isFolder]) => ({
      id: prefix + name,
      name,
      path: prefix + name,
      type: isFolder ? 'folder' : name.endsWith('.md') ? 'markdown' : 'text',
    }));
  });
  const readFile = vi.fn(async (path: string) => {
    const content = texts[path];
    if (typeof content !== 'string') throw new Error('No access');
    return { path, name: path, type: 'markdown' as const, content, version: null };
  });
  return { listChildren, readFile };
}

const load = (texts: Readonly<Record<string, string | null>>) =>
  loadFolderRelationshipGraph({ dataPort: createFolder(texts), folder: ROOT });

test('a closed folder stands for the links of everything in it', async () => {
  const graph = await load({
    'a/x.md': '[[y]] [[y]] [y](y.md)',
    'a/y.md': '[[x]] [[a/y]]',
    'd/deep/z.md': null,
    'top.md': '[[z]] ![y](y.md) [else](https://example.org/x.md)',
    'Overview.contextmap': '[[x]]',
  });
  expect(graph.rootNodes.map(({ name }) => name)).toEqual(['a', 'd', 'top.md']);
  const edgesOf = (...open: string[]) => buildFolderRelationshipProjection(graph, new Set(open)).edges;
  expect(edgesOf()).toMatchObject([{ sourceId: 'top.md', targetId: 'd', count: 1, bidirectional: false }]);
  expect(edgesOf('a', 'd')).toMatchObject([
    { sourceId: 'a/x.md', targetId: 'a/y.md', count: 4, bidirectional: true },
    { sourceId: 'top.md', targetId: 'd/deep', count: 1 },
  ]);
  const { relationshipCountByNode } = buildFolderRelationshipProjection(graph, new Set(['a']));
  expect(relationshipCountByNode).toEqual(
    new Map(Object.entries({ 'a/x.md': 4, 'a/y.md': 4, 'top.md': 1, d: 1 })),
  );
});

test('of too many files the nearest count, and entries that the file tree hides do not', async () => {
  const objects = Array.from({ length: 1100 }, (_, index) => [`.git/objects/${index}`, '']);
  const far = Array.from({ length: 1000 }, (_, index) => [`far/away/${index}.txt`, '']);
  const dataPort = createFolder(
    Object.fromEntries([...objects, ...far, ['one.md', '[[two]]'], ['b/two.md', '']]),
  );
  const isShown = ({ name }: DataNode): boolean => !name.startsWith('.');
  const graph = await loadFolderRelationshipGraph({ dataPort, folder: ROOT, isShown });
  expect(graph).toMatchObject({ truncated: true, scannedFileCount: 1000, indexedDocumentCount: 2 });
  expect(graph.childrenByFolderPath.get('far/away')).toHaveLength(1000);
  expect(graph.backlinks).toMatchObject([['b/two.md', [{ sourcePath: 'one.md' }]]]);
  expect(dataPort.listChildren).not.toHaveBeenCalledWith(expect.stringContaining('.git'), expect.anything());
});

test('the entries are there before their links, and a folder that has gone hides nothing else', async () => {
  const folder = createFolder({ 'one.md': '[[two]]', 'two.md': '', 'gone/three.md': '' });
  const dataPort = {
    ...folder,
    listChildren: (path: string | null) =>
      path === 'gone' ? Promise.reject(new Error('Gone')) : folder.listChildren(path),
  };
  const onEntries = vi.fn();
  const graph = await loadFolderRelationshipGraph({ dataPort, folder: ROOT, onEntries });
  expect(onEntries.mock.calls).toMatchObject([
    [{ hasLinks: false, backlinks: [], rootNodes: { length: 3 } }],
  ]);
  expect(graph).toMatchObject({ hasLinks: true, backlinks: { length: 1 } });

  const failing = { listChildren: () => Promise.reject(new Error('No access')) };
  await expect(loadFolderRelationshipGraph({ dataPort: failing, folder: ROOT })).rejects.toThrow('No access');
});
