/*
 * Runs the clipboard controller inside a small rendered component and calls it from outside, with
 * ports that only record or delay their work. The tests cover a clipboard that follows a rename,
 * operations that wait for each other, and when a finished copy is activated.
 */
import type { ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { expect, test, vi } from 'vitest';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import type { DataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import { withEditorDocumentOperations } from '../../documents/moves/document-resource-operations.ts';
import { render } from '../../fixtures/render.tsx';
import { useFileClipboardController, type FileClipboardController } from './use-file-clipboard-controller.ts';

const bean: DataNode = { id: 'bean', name: 'bean', path: 'bean', type: 'text' };
const kale: DataNode = { id: 'kale', name: 'kale', path: 'kale', type: 'text' };
const workspace: Workspace = {
  id: 'garden',
  name: 'garden',
  path: '/garden',
  status: 'protected',
  hydrationState: 'ready',
  cloudState: 'local',
  workspaceInstanceId: 'garden',
  fsIdentity: '1:1',
};
/**
 * Replaced on every render. Read it afresh after a state change, since a kept reference would
 * still hold the earlier clipboard.
 */
let controller: FileClipboardController;

function openClipboard(dataPort: DataPort, onActivateNode: (node: DataNode) => void = () => {}): void {
  // Made once outside the component, so that the controller sees the same options on each render.
  const options = { dataPort, workspace, onActivateNode, onWorkspaceContentChanged() {} };
  function Controller(): ReactNode {
    controller = useFileClipboardController(options);
    // The two fields are there to take the focus in the last test.
    return (
      <>
        <textarea />
        <iframe title="Page" sandbox="" />
      </>
    );
  }
  render(<Controller />);
}

test('what was copied can be pasted after it was renamed', async () => {
  const copyNode = vi.fn(async (from: string) => ({ path: `${from} copy` }));
  const port: DataPort = { listChildren: async () => [], copyNode, renameNode: async () => {} };
  openClipboard(port);
  // Renders at once, so that `controller` already has the clipboard when the next lines use it.
  flushSync(() => controller.copyNodes([bean, kale]));
  // The stub's own rename does nothing, so the clipboard can learn the new name only through the
  // wrapped port.
  await withEditorDocumentOperations(port).renameNode!('bean', 'pea');
  await vi.waitFor(() => expect(controller.clipboard?.nodes[0]?.name).toBe('pea'));
  await controller.pasteNodes(null);
  expect(copyNode.mock.calls.map(([from]) => from)).toEqual(['pea', 'kale']);
});

test('each press for a copy makes one, also those that come while others are made', async () => {
  const copied: string[] = [];
  const inWork: (() => void)[] = [];
  openClipboard({
    listChildren: async () => [],
    // Each copy is noted as it starts and then hangs until the test calls its resolver from
    // `inWork`.
    async copyNode(from) {
      copied.push(from);
      await new Promise<void>((resolve) => inWork.push(resolve));
      return { path: `${from} ${copied.length}` };
    },
  });

  flushSync(() => controller.copyNodes([bean]));
  // None of the three is awaited, because none can end before the loop below releases it.
  void controller.pasteNodes(null);
  void controller.duplicateNodes([kale]);
  void controller.duplicateNodes([kale]);
  // In each round exactly one copy may be in work. Releasing it lets the next one start, so
  // `copied` grows by one; copies made side by side would show up in the first round.
  for (const expected of [['bean'], ['bean', 'kale'], ['bean', 'kale', 'kale']]) {
    await vi.waitFor(() => expect(inWork).toHaveLength(1));
    expect(copied).toEqual(expected);
    inWork.pop()!();
  }
  await vi.waitFor(() => expect(controller.operation).toBe(null));
});

test.each([
  ['text', 'textarea'],
  ['web page', 'iframe'],
])('a copy is shown, unless somebody writes in a %s by then', async (_, field) => {
  const show = vi.fn();
  // Called from within `copyNode`, so what is put here happens after the operation has begun and
  // before it ends.
  let meanwhile = () => {};
  const copyNode = async () => {
    meanwhile();
    return { path: 'copy' };
  };
  openClipboard({ listChildren: async () => [], copyNode }, show);
  await controller.duplicateNodes([bean]);
  expect(show).toHaveBeenCalledOnce();
  meanwhile = () => document.querySelector<HTMLElement>(field)!.focus();
  await controller.duplicateNodes([bean]);
  // Still the one call from the first copy: the second was finished while the field had the focus.
  expect(show).toHaveBeenCalledOnce();
});
