/*
 * Checks the models behind the explorer tree without rendering it. Small trees of nodes are turned
 * into visible rows, and those rows feed the tests of typing and of motion; names, cut marks and
 * new listings are checked on their own.
 */
import { expect, test } from 'vitest';
import type { DataNode } from '../../core/data-node.ts';
import { getExplorerDisplayName } from './explorer-display-name.ts';
import { createExplorerMotionAnimation, getExplorerMotionProgress } from './explorer-motion-animation.ts';
import { createExplorerMotionPlan } from './explorer-motion-plan.ts';
import { selectExplorerRowInteraction } from './explorer-row-interaction.ts';
import { reconcileFolderChildren } from '../workspace/explorer-tree-reconciliation.ts';
import { TypedName } from './typed-name.ts';
import {
  buildExplorerNodeIndex,
  buildExplorerVisibleModel,
  type ExplorerVisibleNodeRow,
} from './explorer-visible-model.ts';

const file = (path: string): DataNode => ({ id: path, path, name: path.split('/').at(-1)!, type: 'text' });
/**
 * Null children stand for a folder that has not been listed yet, unlike an empty array.
 */
const folder = (path: string, children: readonly DataNode[] | null = null): DataNode => ({
  ...file(path),
  type: 'folder',
  children,
});
/**
 * The folder "docs" and the file "docs.md" get the same label once the extension is hidden, which
 * the count of display names relies on.
 */
const tree = [
  folder('docs', [folder('docs/old', [file('docs/old/x.txt')]), file('docs/a.md')]),
  file('docs.md'),
];

const model = (nodes: readonly DataNode[], expanded: readonly string[], loading: readonly string[] = []) =>
  buildExplorerVisibleModel(nodes, {
    expandedPaths: new Set(expanded),
    loadingPaths: new Set(loading),
    loadingLabel: 'Loading',
  });

test('shows expanded folders only, with a placeholder for one that is being listed', () => {
  const { rows, pathToIndex } = model(tree, ['docs']);
  expect(rows.map(({ key, depth }) => `${depth} ${key}`)).toEqual([
    '0 docs',
    '1 docs/old',
    '1 docs/a.md',
    '0 docs.md',
  ]);
  expect(pathToIndex.has('docs/old/x.txt')).toBe(false);
  // The index also covers what lies in closed folders, while pathToIndex knows visible rows only.
  expect(buildExplorerNodeIndex(tree).has('docs/old/x.txt')).toBe(true);
  const last = rows[3] as ExplorerVisibleNodeRow;
  expect([last.positionInSet, last.siblingDisplayNameCounts()]).toEqual([2, new Map([['docs', 2]])]);
  // The placeholder needs both: the folder is expanded and its path is among those loading.
  // Without the second, the folder stays alone.
  expect(model([folder('a')], ['a'], ['a']).rows[1]).toMatchObject({ key: 'a:loading', depth: 1 });
  expect(model([folder('a')], ['a']).rows).toHaveLength(1);
  // A last child marked moreFollow gets an extra row after it, keyed by that child and at its
  // depth.
  const large = folder('a', [{ ...file('a/b'), moreFollow: true }]);
  expect(model([large], ['a']).rows[2]).toMatchObject({ key: 'a/b:more', depth: 1, loading: false });
});

// The label keeps its case while the extension is lowered. A name that would leave an empty label,
// or whose ending is no known type, is shown whole.
test.each([
  ['README.MD', 'README', 'md'],
  ['report.final.txt', 'report.final', 'txt'],
  ['.env', '.env', null],
  ['Makefile', 'Makefile', null],
  ['Version 1.2', 'Version 1.2', null],
])('%s is called %s', (name, primary, extension) => {
  expect(getExplorerDisplayName({ name, type: 'text' })).toMatchObject({ primary, extension });
});

// Rows stand in the order Été, soil, Seeds. Repeating one letter steps through its matches and
// wraps around, so "sss" is back at soil, while different letters narrow the search. Accents and
// case do not count.
test.each([
  ['s', 'soil.txt'],
  ['se', 'Seeds.csv'],
  ['ss', 'Seeds.csv'], // the next one with this letter
  ['sss', 'soil.txt'],
  ['E', 'Été.md'],
  ['s-e', 'Été.md'], // a new name after a pause
  ['x', undefined],
])('typing %j leads to %s', (typed, name) => {
  const { rows } = model([file('Été.md'), file('soil.txt'), file('Seeds.csv')], []);
  const typedName = new TypedName();
  let current: number | null = -1;
  let now = 0;
  // A dash is not typed but lets 2000 ms pass; letters come 100 ms apart. The search starts at -1,
  // before the first row, and null means no match.
  for (const letter of typed) {
    now += letter === '-' ? 2000 : 100;
    if (letter !== '-') current = typedName.type(letter, rows, current ?? -1, now);
  }
  expect(current === null ? undefined : rows[current]!.key).toBe(name);
});

test('what lies in a cut folder is cut with it', () => {
  const sources = {
    activePath: null,
    selectedPaths: new Set<string>(),
    cutPaths: new Set(['src']),
    loadingPaths: new Set<string>(),
    draggedPaths: new Set<string>(),
    dropTarget: null,
  };
  // "srcx" merely begins with the same letters. A path counts as inside only when a slash follows
  // the folder.
  const cut = ['src', 'src/a/b.txt', 'srcx'].map((path) => selectExplorerRowInteraction(path, sources).cut);
  expect(cut).toEqual([true, true, false]);
});

test('a new listing keeps what was loaded below its folders', () => {
  // The new listing brings docs/old without children, so its loaded file must come from the old
  // tree. What is missing from the listing, docs/a.md, goes.
  const next = reconcileFolderChildren(tree, 'docs', [folder('docs/old'), file('docs/b.md')]);
  expect([...buildExplorerNodeIndex(next).keys()].toSorted()).toEqual([
    'docs',
    'docs.md',
    'docs/b.md',
    'docs/old',
    'docs/old/x.txt',
  ]);
});

test('a folder opens from the top, and closes from the bottom', () => {
  const closed = model(tree, []).rows;
  const open = model(tree, ['docs']).rows;
  // All rows count as mounted, at most 3 may be, and each is 10 high.
  const plan = (previous: typeof open, next: typeof open) =>
    createExplorerMotionPlan({
      previousRows: previous,
      nextRows: next,
      previousMountedRows: previous,
      nextMountedRows: next,
      rowSize: 10,
      maxMountedRows: 3,
    });
  // Two new rows share the time in halves, from the top down. They push docs.md from 10 to 30, so
  // it starts 20 higher and slides to its place.
  expect(Object.fromEntries(plan(closed, open).instructions)).toEqual({
    'docs/old': { kind: 'enter', reveal: { start: 0, end: 0.5 } },
    'docs/a.md': { kind: 'enter', reveal: { start: 0.5, end: 1 } },
    'docs.md': { kind: 'move', offsetY: -20 },
  });
  // The list is two rows shorter, hence 20. The ghost of docs/old keeps its old top and closes in
  // the second half, after the row below it.
  const closing = plan(open, closed);
  expect(closing.listEndOffsetY).toBe(20);
  expect(closing.ghosts).toMatchObject([
    { row: { key: 'docs/old' }, top: 10, reveal: { start: 0.5, end: 1 } },
  ]);
});

test('the motion starts and ends gently', () => {
  expect([-1, 0, 0.5, 1, 2].map(getExplorerMotionProgress)).toEqual([0, 0, 0.5, 1, 1]);
  // Slower than linear at the start, where the clock has run 5 percent.
  expect(getExplorerMotionProgress(0.05)).toBeLessThan(0.05);
  expect(createExplorerMotionAnimation({})).toBeNull();
});
