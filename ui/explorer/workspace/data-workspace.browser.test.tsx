import { createRef } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import type { DataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import { render } from '../../fixtures/render.tsx';
import '../../kit/styles/index.css';
import type { DataWorkspaceState } from './data-workspace-props.ts';
import { DataWorkspace } from './data-workspace.tsx';

const workspace = { id: 'garden', path: '/garden', name: 'Garden' } as Workspace;
const describe = (path: string, type: DataNode['type'] = 'markdown'): DataNode => ({
  id: path,
  path,
  name: path.split('/').at(-1)!,
  type,
});
const port: DataPort = {
  listChildren: async (folder) =>
    folder === null
      ? [describe('docs', 'folder'), ...['one.md', 'two.md', 'three.md'].map((path) => describe(path))]
      : [describe('docs/inside.md')],
};

async function open(onActivePathChange?: (path: string | null) => void | Promise<void>) {
  const states: DataWorkspaceState[] = [];
  render(
    <div style={{ display: 'flex', height: 400 }}>
      <DataWorkspace
        workspace={workspace}
        dataPort={port}
        onActivePathChange={onActivePathChange}
        mainSlot={(state) => {
          states.push(state);
          return <p>Active: {state.activePath ?? 'nothing'}</p>;
        }}
      />
    </div>,
  );
  await expect.element(row('one.md')).toBeInTheDocument();
  return { selected: () => states.at(-1)!.selectedPaths };
}
const row = (name: string) => page.getByRole('treeitem', { name });
const active = (path: string) => page.getByText(`Active: ${path}`);

test('a range begins where the user has last been', async () => {
  const { selected } = await open();
  await row('one.md').click();
  await row('three.md').click({ modifiers: ['Shift'] });
  await vi.waitFor(() => expect(selected()).toEqual(['one.md', 'two.md', 'three.md']));
  await row('two.md').click({ modifiers: ['ControlOrMeta'] });
  await vi.waitFor(() => expect(selected()).toEqual(['one.md', 'three.md']));
  await expect.element(active('two.md')).toBeInTheDocument();
  await row('docs').click();
  await row('inside.md').click();
  await vi.waitFor(() => expect(selected()).toEqual(['docs/inside.md']));
  await userEvent.keyboard('{ControlOrMeta>}a{/ControlOrMeta}');
  await vi.waitFor(() =>
    expect(selected()).toEqual(['docs', 'docs/inside.md', 'one.md', 'two.md', 'three.md']),
  );
  expect(document.getSelection()!.toString()).toBe('');
});

test('a document that cannot be left stays, with its selection, and says why', async () => {
  const { selected } = await open((path) => {
    if (path === 'two.md') throw new Error('The disk is full.');
  });
  await row('one.md').click();
  await row('two.md').click();
  await expect.element(page.getByText('The disk is full.', { exact: false })).toBeInTheDocument();
  await expect.element(active('one.md')).toBeInTheDocument();
  expect(selected()).toEqual(['one.md']);
  await row('three.md').click();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
});

test('where the user went last is where they arrive, however long each step takes', async () => {
  const slow = Promise.withResolvers<void>();
  const { selected } = await open((path) => (path === 'one.md' ? slow.promise : undefined));
  await row('one.md').click();
  await row('two.md').click();
  slow.resolve();
  await expect.element(active('two.md')).toBeInTheDocument();
  await new Promise((resolve) => setTimeout(resolve));
  expect(selected()).toEqual(['two.md']);
});

test('a host adds to the rows of the tree what it can do with them', async () => {
  const opened = vi.fn<(path: string | null) => void>();
  render(
    <div style={{ display: 'flex', height: 400 }}>
      <DataWorkspace
        workspace={workspace}
        dataPort={port}
        capabilities={{ accessPoints: true }}
        onAccess={opened}
        explorerRootActionSlot={({ tree }) => <button>Sort {tree.length}</button>}
        explorerNodeActionSlot={(_state, { name }) =>
          name === 'one.md' ? <button>Pin {name}</button> : null
        }
        explorerFolderActionSlot={(_state, { name }) => <button>Add to {name}</button>}
        mainSlot="Nothing"
      />
    </div>,
  );
  await expect.element(page.getByRole('button', { name: 'Sort 4' })).toBeVisible();
  await row('docs').click();
  await expect.element(page.getByRole('button', { name: 'Add to docs' })).toBeVisible();
  await row('one.md').hover();
  await expect.element(page.getByRole('button', { name: 'Pin one.md' })).toBeVisible();
  await page.getByRole('button', { name: 'Manage access' }).click();
  expect(opened).toHaveBeenCalledWith('docs');
});

test('keys on the line beside the tree change its width, and close it where the host allows that', async () => {
  const resized = vi.fn<(change: number | boolean) => void>();
  const handle = createRef<HTMLDivElement>();
  const draw = (closes: boolean) => (
    <DataWorkspace
      workspace={workspace}
      dataPort={port}
      resizableExplorer
      defaultExplorerWidth={245}
      explorerResizeHandleRef={handle}
      onExplorerWidthChange={resized}
      onExplorerCollapsedChange={closes ? resized : undefined}
      mainSlot="Nothing"
    />
  );
  const redraw = render(draw(false));
  handle.current!.focus();
  await userEvent.keyboard('{Shift>}{ArrowRight}{/Shift}{ArrowLeft}{End}{Home}{ArrowLeft}');
  expect(resized.mock.calls.flat()).toEqual([269, 257, 520, 240, 240]);
  resized.mockClear();
  redraw(draw(true));
  await userEvent.keyboard('{ArrowLeft}');
  expect(resized.mock.calls.flat()).toEqual([240, true]);
});

test('a host can show a document without reading it', async () => {
  const readFile = vi.fn<NonNullable<DataPort['readFile']>>(() => new Promise(() => {}));
  const draw = (loadActiveFileSource: boolean) => (
    <DataWorkspace
      workspace={workspace}
      dataPort={reading}
      defaultActivePath="one.md"
      loadActiveFileSource={loadActiveFileSource}
    />
  );
  const reading = { ...port, readFile };
  const redraw = render(draw(false));
  await expect.element(page.getByRole('textbox')).toHaveAttribute('aria-readonly', 'true');
  expect(readFile).not.toHaveBeenCalled();
  redraw(draw(true));
  await vi.waitFor(() => expect(readFile).toHaveBeenCalledOnce());
});
