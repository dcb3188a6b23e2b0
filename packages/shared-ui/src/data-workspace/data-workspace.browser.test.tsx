/*
 * Drives the data workspace in a real browser over a small tree held in memory, and checks how
 * selection and active document follow clicks and keys. Each test opens its own workspace,
 * optionally with a callback that can refuse or delay a change of document. The main slot serves
 * as the probe: it prints the active path and records each state it is given.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { Workspace } from '#shared/workspace-record.ts';
import type { DataNode } from '../core/data-node.ts';
import type { DataPort } from '../core/data-port.ts';
import { render } from '../fixtures/render.tsx';
import '../styles/index.css';
import type { DataWorkspaceState } from './data-workspace-props.ts';
import { DataWorkspace } from './data-workspace.tsx';

const workspace = { id: 'garden', path: '/garden', name: 'Garden' } as Workspace;
/**
 * A local helper that builds a node, not the test runner's function of that name. The name is the
 * last part of the path, so 'docs/inside.md' appears as the row 'inside.md'.
 */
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
  // The children arrive asynchronously, so no test may click before the first file is there.
  await expect.element(row('one.md')).toBeInTheDocument();
  // A function, because later renders append states and a value read here would go stale.
  return { selected: () => states.at(-1)!.selectedPaths };
}
const row = (name: string) => page.getByRole('treeitem', { name });
const active = (path: string) => page.getByText(`Active: ${path}`);

test('a range begins where the user has last been', async () => {
  const { selected } = await open();
  await row('one.md').click();
  await row('three.md').click({ modifiers: ['Shift'] });
  await vi.waitFor(() => expect(selected()).toEqual(['one.md', 'two.md', 'three.md']));
  // Takes the row out of the selection and still makes it the active document, so the two may
  // differ.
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
  // The shortcut must select rows only, not the text of the page as the browser would by itself.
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
  // A move that succeeds must also take the earlier message away.
  await row('three.md').click();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
});

test('where the user went last is where they arrive, however long each step takes', async () => {
  const slow = Promise.withResolvers<void>();
  // Holds back the first move until the second click has been made; other paths pass at once.
  const { selected } = await open((path) => (path === 'one.md' ? slow.promise : undefined));
  await row('one.md').click();
  await row('two.md').click();
  slow.resolve();
  await expect.element(active('two.md')).toBeInTheDocument();
  // Lets promise callbacks that are already waiting run first, so that a late arrival at 'one.md'
  // would show up in the selection.
  await new Promise((resolve) => setTimeout(resolve));
  expect(selected()).toEqual(['two.md']);
});
