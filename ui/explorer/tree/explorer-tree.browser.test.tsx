/*
 * Browser tests that mount the tree and check what its host is told: clicks, drops, keys and
 * focus. The tests play the host, so a wish of the tree changes the screen only where a test
 * answers it, by drawing again through what `render` returns or by keeping state. Where a redraw
 * has to come in the middle of a drag or between two keys, the events are made by hand and sent
 * straight to the rows.
 */
import { createRef, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { DataNode } from '../../core/data-node.ts';
import { render } from '../../fixtures/render.tsx';
import '../../kit/styles/index.css';
import { ExplorerTree, type ExplorerTreeProps } from './explorer-tree.tsx';

/**
 * The name is also the id and the path, so one word finds the row on the screen and names the
 * entry in a callback.
 */
const describe = (name: string, type: DataNode['type']): DataNode => ({ id: name, path: name, name, type });
const nodes = [describe('docs', 'folder'), describe('old', 'folder'), describe('a.txt', 'text')];

test('a host fills the root and the folders, and moves one entry at a time', async () => {
  const onRootClick = vi.fn<() => void>();
  const onMoveNode = vi.fn<NonNullable<ExplorerTreeProps['onMoveNode']>>();
  render(
    <ExplorerTree
      nodes={nodes}
      activePath={null}
      selectedPaths={new Set(['old', 'a.txt'])}
      expandedPaths={new Set(['docs'])}
      loadingPath="docs"
      loadingLabel="Fetching"
      canMoveNodes
      onSelectNode={() => {}}
      onMoveNode={onMoveNode}
      onRootClick={onRootClick}
      renderRootContent={() => 'Garden'}
      renderNodeActions={({ path }) => path === 'old' && <button>Open</button>}
      renderFolderActions={({ name }) => <button>Add to {name}</button>}
    />,
  );
  await page.getByRole('button', { name: 'Garden' }).click();
  expect(onRootClick).toHaveBeenCalledOnce();
  await expect.element(page.getByLabelText('Fetching')).toBeInTheDocument();
  // In document order: `docs` gets the folder action because `renderNodeActions` gives it `false`,
  // `old` is a folder too but keeps its own button, and `a.txt` gets neither.
  const actions = [...document.querySelectorAll('.tree-row-actions')].map(({ textContent }) => textContent);
  expect(actions).toEqual(['Add to docs', 'Open']);

  await page.getByRole('treeitem', { name: 'a.txt' }).dropTo(page.getByRole('treeitem', { name: 'docs' }));
  // Both entries are selected, so dragging `a.txt` takes `old` along, and the host hears of each
  // one in a call of its own.
  await vi.waitFor(() =>
    expect(onMoveNode.mock.calls.map(([{ path }, to]) => [path, to])).toEqual([
      ['old', 'docs'],
      ['a.txt', 'docs'],
    ]),
  );
});

test('what was let go after its row had been scrolled away is not moved by the next drop', async () => {
  const onMoveNode = vi.fn<NonNullable<ExplorerTreeProps['onMoveNode']>>();
  const draw = (listed: readonly DataNode[]) => (
    <ExplorerTree
      nodes={listed}
      activePath={null}
      expandedPaths={new Set()}
      canMoveNodes
      onSelectNode={() => {}}
      onMoveNode={onMoveNode}
    />
  );
  const redraw = render(draw(nodes));
  const dispatch = (target: Element, type: string) =>
    target.dispatchEvent(new DragEvent(type, { bubbles: true, dataTransfer: new DataTransfer() }));
  const row = page.getByRole('treeitem', { name: 'a.txt' }).element();
  dispatch(row, 'dragstart');
  // Only `docs` and `old` are left, so the dragged row is unmounted before its drag has ended.
  redraw(draw(nodes.slice(0, 2)));
  expect(row.isConnected).toBe(false);
  // An event on a detached element cannot bubble up to the container where React listens, so no
  // handler of the tree hears this end. The drag has to be forgotten in some other way.
  dispatch(row, 'dragend');
  dispatch(page.getByRole('treeitem', { name: 'docs' }).element(), 'drop'); // such as a word from a text
  expect(onMoveNode).not.toHaveBeenCalled();
});

test('a folder that opens below a dragged file stays there', async () => {
  // Once open, `docs` is row 0, its children are rows 1 to 50 and `a.txt` moves from row 2 to row
  // 52, far below a view of 200 pixels.
  const children = Array.from({ length: 50 }, (_, index) => describe(`docs/${index}.txt`, 'text'));
  const draw = (expanded: readonly string[]) => (
    <div style={{ height: 200, display: 'grid' }}>
      <ExplorerTree
        nodes={[{ ...nodes[0]!, children }, ...nodes.slice(1)]}
        activePath="a.txt"
        expandedPaths={new Set(expanded)}
        canMoveNodes
        onSelectNode={() => {}}
        onMoveNode={() => {}}
      />
    </div>
  );
  const redraw = render(draw([]));
  const folder = page.getByRole('treeitem', { name: 'docs' });
  // Measured against the viewport, so a scroll shows up here as much as a change in the layout.
  const place = () => folder.element().getBoundingClientRect().top;
  const before = place();
  const dispatch = (name: string, type: string) =>
    page
      .getByRole('treeitem', { name })
      .element()
      .dispatchEvent(new DragEvent(type, { bubbles: true, dataTransfer: new DataTransfer() }));
  dispatch('a.txt', 'dragstart');
  dispatch('docs', 'dragover');
  // The host opens the folder under the pointer. Following the active row down to its new place
  // would pull `docs` away from the drag.
  redraw(draw(['docs']));
  await expect.element(page.getByRole('treeitem', { name: 'docs/0.txt' })).toBeInTheDocument();
  expect(place()).toBe(before);
  dispatch('docs', 'drop');
  // The drop ends the hold on the list, and `a.txt` is still the active path. That it is not
  // mounted shows that the list did not scroll after it late.
  await expect.element(page.getByRole('treeitem', { name: 'a.txt' })).not.toBeInTheDocument();
  expect(place()).toBe(before);
});

test('while what is marked is not listed yet, a key is for the row that has the focus', async () => {
  const onDuplicateNodes = vi.fn<NonNullable<ExplorerTreeProps['onDuplicateNodes']>>();
  render(
    <ExplorerTree
      nodes={nodes}
      activePath="a copy.txt"
      selectedPaths={new Set(['a copy.txt'])}
      expandedPaths={new Set()}
      onSelectNode={() => {}}
      onDuplicateNodes={onDuplicateNodes}
    />,
  );
  // The only marked path has no entry, so no selected node is found and the key falls back to this
  // focused row.
  document.querySelector<HTMLElement>('[data-explorer-path="a.txt"]')!.focus();
  await userEvent.keyboard('{Control>}d{/Control}');
  await vi.waitFor(() => expect(onDuplicateNodes).toHaveBeenCalledWith([nodes[2]]));
});

test('a copy that was just made has the next key', async () => {
  const onNodeAction = vi.fn<NonNullable<ExplorerTreeProps['onNodeAction']>>();
  const draw = (activePath: string, listed: readonly DataNode[]) => (
    <ExplorerTree
      nodes={listed}
      activePath={activePath}
      expandedPaths={new Set()}
      onSelectNode={() => {}}
      onNodeAction={onNodeAction}
    />
  );
  const redraw = render(draw('a.txt', nodes));
  page.getByRole('treeitem', { name: 'a.txt' }).element().focus();
  // First the new path is active without a row, then the row comes. The focus has to wait on
  // `a.txt` and move over when `b.txt` is listed.
  redraw(draw('b.txt', nodes));
  const copy = describe('b.txt', 'text');
  redraw(draw('b.txt', [...nodes, copy]));
  await expect.element(page.getByRole('treeitem', { name: 'b.txt' })).toHaveFocus();
  await userEvent.keyboard('{F2}');
  expect(onNodeAction).toHaveBeenCalledExactlyOnceWith(copy, 'rename');
});

test('a key for the end of a text leaves a document alone that has none', async () => {
  const table = createRef<HTMLTextAreaElement>();
  render(
    <>
      <ExplorerTree
        nodes={[describe('a.csv', 'excel')]}
        activePath="a.csv"
        expandedPaths={new Set()}
        onSelectNode={() => {}}
        onEnterDocument={() => table.current!.select()}
      />
      <textarea ref={table} defaultValue="site" />
    </>,
  );
  await page.getByRole('treeitem').click();
  // Going on into the document would select the whole of "site", and an x typed there would
  // replace it.
  await userEvent.keyboard('{Control>}{End}{/Control}x');
  await expect.element(page.getByRole('textbox')).toHaveValue('site');
});

test('who shows more entries with the keyboard goes on in the tree', async () => {
  const last = describe('a.txt', 'text');
  const draw = (listed: readonly DataNode[]) => (
    <ExplorerTree
      nodes={listed}
      activePath="a.txt"
      expandedPaths={new Set()}
      onSelectNode={() => {}}
      onShowMore={() => redraw(draw([last, describe('b.txt', 'text')]))}
    />
  );
  // `draw` uses `redraw` before this line gives it a value. That works because `onShowMore` runs
  // only when the button is pressed.
  const redraw = render(draw([{ ...last, moreFollow: true }]));
  // The button vanishes with the redraw that it causes, and the focus would be lost with it.
  page.getByRole('button').element().focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('treeitem', { name: 'b.txt' })).toBeInTheDocument();
  await expect.element(page.getByRole('treeitem', { name: 'a.txt' })).toHaveFocus();
});

test('the next key is for the entry that is marked, however fast its name was typed', async () => {
  const onNodeAction = vi.fn<NonNullable<ExplorerTreeProps['onNodeAction']>>();
  const far = [describe('log', 'folder'), describe('lyrics', 'folder')];
  // `log` is row 200 and `lyrics` is row 201, so neither is mounted when the typing starts.
  const listed = [...Array.from({ length: 200 }, (_, index) => describe(`a${index}`, 'text')), ...far];
  function Host() {
    const [activePath, setActivePath] = useState('a0');
    return (
      <ExplorerTree
        nodes={listed}
        activePath={activePath}
        expandedPaths={new Set()}
        onSelectNode={({ path }) => setActivePath(path)}
        onNodeAction={onNodeAction}
      />
    );
  }
  render(
    <div style={{ height: 300, display: 'grid' }}>
      <Host />
    </div>,
  );
  page.getByRole('treeitem', { name: 'a0', exact: true }).element().focus();
  // "l" leads to `log` and "ly" to `lyrics`, both before a frame in which either could get the
  // focus.
  for (const key of 'ly') {
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    await Promise.resolve(); // no frame is drawn in between
  }
  // Callbacks for one frame run in the order in which they were requested, so a focus that the
  // tree put off has happened before this wait ends.
  await new Promise((resolve) => requestAnimationFrame(resolve));
  await userEvent.keyboard('{F2}');
  expect(onNodeAction).toHaveBeenCalledExactlyOnceWith(far[1], 'rename');
});
