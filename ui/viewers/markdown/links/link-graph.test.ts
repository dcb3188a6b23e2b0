/*
 * Checks where links lead, who links to a document, and which file a picture address means. Most
 * tests build a graph from bare paths with an empty index, since resolving needs no texts; those
 * about backlinks index real texts first. Expected paths stay percent-encoded as they were given,
 * while names are decoded.
 */
import { expect, test } from 'vitest';
import { resolveMarkdownAssetPath } from './asset-path.ts';
import { createMarkdownLinkGraphIndex, createMarkdownLinkGraphIndexer } from './backlink-index.ts';
import { createMarkdownLinkGraph, EMPTY_MARKDOWN_LINK_GRAPH_INDEX } from './link-graph.ts';

const inWindow = (path: string) => `marrovek-local://workspace/${path}`;
/**
 * The name is the decoded last part of the path, so `docs/b%20c.markdown` is called `b
 * c.markdown`.
 */
const describe = (path: string) => ({ path, name: decodeURIComponent(path.split('/').at(-1)!) });

/** Of the folders it tells whether they have been listed. */
function graphOf(paths: readonly string[], listed: Record<string, boolean> = {}) {
  const folders = new Map(Object.entries(listed));
  const documents = paths.map(describe);
  return createMarkdownLinkGraph(documents, EMPTY_MARKDOWN_LINK_GRAPH_INDEX, {
    revision: 1,
    folders,
  });
}

/**
 * `a.md` and `Plan.md` exist on two levels, so the folder of the linking document decides between
 * them. The last name is a U followed by a combining mark, not the single letter Ü.
 */
const GARDEN = [
  'a.md',
  'Plan.md',
  'Plan.png',
  'docs/a.md',
  'docs/Plan.md',
  'docs/b%20c.markdown',
  'docs/U%CC%88.md',
];

// A path means a document that is found, null a target that does not exist, and undefined a link
// that the graph does not answer at all.
test.each([
  ['docs/a.md', '[[Plan]]', 'docs/Plan.md'],
  ['docs/a.md', '[[/plan]]', 'Plan.md'], // letter case does not count
  ['docs/a.md', '[[../Plan.png]]', 'Plan.png'],
  ['docs/a.md', '[[docs/Plan]]', 'docs/Plan.md'],
  ['docs/a.md', '[[#Part]]', 'docs/a.md'],
  ['a.md', '[[docs/b c.md]]', 'docs/b%20c.markdown'],
  ['a.md', '[[b c]]', 'docs/b%20c.markdown'],
  ['a.md', '[[elsewhere/b c]]', 'docs/b%20c.markdown'],
  ['a.md', './docs/b%20c.markdown?x#Part', 'docs/b%20c.markdown'],
  ['a.md', String.raw`docs\Plan.md`, 'docs/Plan.md'],
  ['a.md', '/docs/a.md', 'docs/a.md'],
  ['a.md', '../../../Plan.md', 'Plan.md'], // by its name alone
  ['a.md', '[[Ü]]', 'docs/U%CC%88.md'], // as a Mac may store it
  ['a.md', 'docs/Ü.md', 'docs/U%CC%88.md'],
  ['a.md', '[[New idea]]', null],
  ['a.md', 'Plan.pdf', null],
  ['a.md', '#Part', undefined],
  ['a.md', 'https://example.org/Plan.md', undefined],
])('in %s the link %s leads to %s', (source, link, path) => {
  // The document in the kitchen has a path that also occurs in the garden, and must not be taken
  // for it.
  const graph = graphOf([...GARDEN.map((name) => inWindow(`garden/${name}`)), inWindow('kitchen/docs/a.md')]);
  const from = inWindow(`garden/${source}`);
  const [, wikiTarget] = /^\[\[(.+)\]\]$/.exec(link) ?? [];
  const found = wikiTarget ? graph.resolveWikiLink(from, wikiTarget) : graph.resolveMarkdownLink(from, link);
  // `path &&` lets null and undefined through as they are, so the two outcomes stay apart.
  expect(found?.path).toBe(path && inWindow(`garden/${path}`));
  expect(found?.exists).toBe(path === undefined ? undefined : path !== null);
});

test('of several documents with the name the nearest is taken, and names are shown, not addresses', () => {
  // Seen from `1/x/y`, one Plan lies a single folder up, while the other is reached only through
  // `1`.
  const graph = graphOf(['1/a/Plan.md', '1/x/Plan.md', '1/x/y/n.md'].map(inWindow));
  expect(graph.resolveWikiLink(inWindow('1/x/y/n.md'), 'Plan#May')).toMatchObject({
    path: inWindow('1/x/Plan.md'),
    ambiguous: true,
    displayName: 'Plan',
    heading: 'May',
  });
});

test('a document in a folder that nobody has listed may exist, whatever else has its name', () => {
  const graph = graphOf(['README.md', 'docs/a.md'], { docs: true, packages: false });
  // The README at the top must not stand in for the one asked for: `packages` is unlisted, so the
  // possible paths are offered instead.
  expect(graph.resolveMarkdownLink('README.md', 'packages/ui/README.md')).toMatchObject({
    exists: false,
    candidatePaths: ['packages/ui/README.md', 'packages/ui/README.markdown'],
  });
  // `docs` has been listed without `b.md`, so nothing is left to try.
  expect(graph.resolveMarkdownLink('README.md', 'docs/b.md')?.candidatePaths).toEqual([]);
  expect(graph.resolveMarkdownLink('docs/a.md', '../docs/')?.path).toBe('docs');
});

test('a document knows who links to it, until those links are gone', () => {
  // The link stands at 420 of 790 characters, so the excerpt runs from 310 to 628. It begins
  // within a word, as `fore`, and is cut at both ends.
  const line = `${'before '.repeat(60)}[b](b.md) ${'after '.repeat(60)}`;
  // The picture is not counted, which leaves two links from `a.md`. In the other text, `#top`
  // stays within the document and `[[c]]` finds nothing, but the link to itself counts.
  const documents = [
    { ...describe('a.md'), content: `\n[[b|B]] ![b](b.md)\n${line}` },
    { ...describe('b.md'), content: '[me](#top) [[b]] [[c]]' },
  ];
  const index = createMarkdownLinkGraphIndex(documents);
  const graph = createMarkdownLinkGraph(documents, index, { revision: 1 });
  const [fromA, fromB, ...others] = graph.getBacklinks('./b.md');
  expect(fromA).toMatchObject({
    sourcePath: 'a.md',
    count: 2,
    references: [{ lineNumber: 2 }, { lineNumber: 3 }],
  });
  expect(fromA!.references[0]).toMatchObject({ lineText: '[[b|B]] ![b](b.md)', target: 'b', label: 'B' });
  expect(fromA!.references[1]!.lineText).toMatch(/^…fore before .{80,}\[b\]\(b\.md\) .{180,}…$/);
  expect([fromB!.sourcePath, others]).toEqual(['b.md', []]);

  const indexer = createMarkdownLinkGraphIndexer(documents);
  documents.forEach(indexer.indexDocument);
  // `./a.md` is the same source as `a.md`, so its old links to `b.md` go, and only the one from
  // `b.md` to itself remains there.
  indexer.indexDocument({ ...documents[0]!, path: './a.md', content: '[[a]]' });
  const targets = indexer.createSnapshot().backlinks.map(([path, sources]) => [path, sources.length]);
  expect(targets).toEqual([
    ['a.md', 1],
    ['b.md', 1],
  ]);
});

test('the index of a huge workspace stays small', () => {
  const documents = Array.from({ length: 95 }, (_, index) => describe(`${index}.md`));
  const content = documents.map(({ path }) => `[[${path}]]`.repeat(10)).join('\n');
  // 95 documents linking to 95 make 9025 pairs, more than the 8000 kept. Ten links per pair exceed
  // the 8 references allowed, so every document counts as truncated, and the first 1000 pairs use
  // up all references.
  const index = createMarkdownLinkGraphIndex(documents.map((document) => ({ ...document, content })));
  const { backlinks, truncatedDocumentCount } = index;
  expect(truncatedDocumentCount).toBe(95);
  const stored = backlinks.flatMap(([, sources]) => sources);
  expect(stored).toHaveLength(8000);
  expect(stored.flatMap(({ references }) => references)).toHaveLength(8000);
  expect(stored[0]!.count).toBe(10);
});

// A relative address that climbs out of the garden gives null, yet the full address of the same
// file is taken, as it shares scheme and authority with the document.
test.each([
  ['../my%20rose.png?raw#x', 'garden/my%20rose.png'],
  ['/docs/rose.png', 'garden/docs/rose.png'],
  [inWindow('kitchen/pan.png'), 'kitchen/pan.png'], // where a link leads
  ['../../kitchen/pan.png', null],
  ['https://example.org/rose.png', null],
  ['marrovek-local://file/token/file-preview/rose.png', null],
  ['data:image/png;base64,AA', null],
])('the picture %s of a document', (address, path) => {
  expect(resolveMarkdownAssetPath(inWindow('garden/docs/a.md'), address)).toBe(path && inWindow(path));
});

test('what is named alone may lie in any folder that nobody has listed, the nearest first', () => {
  const folders = { 'a/img': false, b: false, a: true, 'a/x/pictures': false, 'a/x': true };
  const graph = graphOf(['a/x/n.md'], folders);
  const resolve = (target: string) => graph.resolveWikiLink('a/x/n.md', target).unreadFolders;
  // Listed folders are left out, as their files would be known. The folder below the document
  // comes first, then the one beside its own, then `b`.
  expect(resolve('rose 1.png')).toEqual(['a/x/pictures', 'a/img', 'b']);
  expect(resolve('a/rose')).toEqual([]);
});
