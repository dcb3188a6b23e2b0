/*
 * Checks how a tree of texts becomes a graph of entries and links, and how that graph is reduced
 * to edges between visible nodes. The tree is a flat record of paths, from which folder listings
 * and texts are derived. A load lists the folders level by level, reports the entries, then reads
 * the notes and adds their links.
 */
import { expect, test, vi } from 'vitest';
import type { DataNode } from '../../../core/data-node.ts';
import type { DataFolderOutline } from '../../../core/data-port.ts';
import { loadFolderRelationshipGraph } from './folder-relationship-graph.ts';
import { buildFolderRelationshipProjection } from './folder-relationship-projection.ts';

const ROOT: DataNode = { id: 'root', name: 'Garden', path: '', type: 'folder' };

/** Holds these texts by their paths; a text of null can't be read. Its answers are short. */
function createFolder(texts: Readonly<Record<string, string | null>>) {
  function list(folder: string): DataFolderOutline {
    const prefix = folder === '' ? '' : `${folder}/`;
    const names = Object.keys(texts)
      .filter((path) => path.startsWith(prefix))
      .map((path) => path.slice(prefix.length).split('/'));
    const entries = [...new Map(names.map(([name, ...rest]) => [name!, rest.length > 0]))];
    return {
      entries: entries.map(([name, isFolder]) => ({
        id: prefix + name,
        name,
        path: prefix + name,
        type: isFolder ? 'folder' : name.endsWith('.md') ? 'markdown' : 'text',
      })),
      moreFollow: false,
    };
  }
  // At most two answers come per call, so the caller has to ask again for the rest: the four notes
  // of the first test take two reads.
  return {
    listFolders: vi.fn(async (paths: readonly string[]) => paths.slice(0, 2).map(list)),
    readTexts: vi.fn(async (paths: readonly string[]) =>
      paths.slice(0, 2).map((path) => texts[path] ?? null),
    ),
  };
}

const load = (texts: Readonly<Record<string, string | null>>) =>
  loadFolderRelationshipGraph({ folders: createFolder(texts), folder: ROOT });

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
  // Links between x and y begin and end at the closed a, so they make no edge.
  expect(edgesOf()).toMatchObject([{ sourceId: 'top.md', targetId: 'd', count: 1, bidirectional: false }]);
  // Three links from x to y and one back add up to 4; the link of y to itself is dropped. The
  // folder deep is still closed and stands for z.md, which can be linked to although its text is
  // null.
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
  const folders = createFolder(
    Object.fromEntries([...objects, ...far, ['one.md', '[[two]]'], ['b/two.md', '']]),
  );
  const isShown = ({ name }: DataNode): boolean => !name.startsWith('.');
  const graph = await loadFolderRelationshipGraph({ folders, folder: ROOT, isShown });
  // one.md and b/two.md lie nearer than far/away and are taken first, which leaves room for 998 of
  // its 1000 files. Only the files considered for links are limited, so the folder still lists all
  // its entries.
  expect(graph).toMatchObject({ truncated: true, scannedFileCount: 1000, indexedDocumentCount: 2 });
  expect(graph.childrenByFolderPath.get('far/away')).toHaveLength(1000);
  expect(graph.backlinks).toMatchObject([['b/two.md', [{ sourcePath: 'one.md' }]]]);
  expect(folders.listFolders.mock.calls.flat(2)).not.toContainEqual(expect.stringContaining('.git'));
});

test('the entries are there before their links, and a folder that has gone hides nothing else', async () => {
  const folder = createFolder({ 'one.md': '[[two]]', 'two.md': '', 'gone/three.md': '' });
  const gone: DataFolderOutline = {
    entries: [],
    moreFollow: false,
    failure: { message: 'No access', code: 'EACCES' },
  };
  const folders = {
    ...folder,
    listFolders: async ([path = '']: readonly string[]) =>
      path === 'gone' ? [gone] : folder.listFolders([path]),
  };
  const onEntries = vi.fn();
  const graph = await loadFolderRelationshipGraph({ folders, folder: ROOT, onEntries });
  expect(onEntries.mock.calls).toMatchObject([
    [{ hasLinks: false, backlinks: [], rootNodes: { length: 3 } }],
  ]);
  expect(graph).toMatchObject({ hasLinks: true, backlinks: { length: 1 } });

  // The same failure at the map's own folder leaves nothing to show, so here the load rejects with
  // its message and code.
  const failing = { ...folder, listFolders: async () => [gone] };
  await expect(loadFolderRelationshipGraph({ folders: failing, folder: ROOT })).rejects.toMatchObject({
    message: 'No access',
    code: 'EACCES',
  });
});
