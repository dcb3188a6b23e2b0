import { flushSync } from 'react-dom';
import { expect, test, vi } from 'vitest';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import type { DataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import { render } from '../../fixtures/render.tsx';
import { useFileClipboardController, type FileClipboardController } from './use-file-clipboard-controller.ts';

test('each press for a copy makes one, also those that come while others are made', async () => {
  const copied: string[] = [];
  const inWork: (() => void)[] = [];
  const dataPort: DataPort = {
    listChildren: async () => [],
    async copyNode(from) {
      copied.push(from);
      await new Promise<void>((resolve) => inWork.push(resolve));
      return { path: `${from} ${copied.length}` };
    },
  };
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
  let controller!: FileClipboardController;
  function Controller(): null {
    controller = useFileClipboardController({ dataPort, workspace, onWorkspaceContentChanged() {} });
    return null;
  }
  render(<Controller />);
  const bean: DataNode = { id: 'bean', name: 'bean', path: 'bean', type: 'text' };
  const kale: DataNode = { id: 'kale', name: 'kale', path: 'kale', type: 'text' };

  flushSync(() => controller.copyNodes([bean]));
  void controller.pasteNodes(null);
  void controller.duplicateNodes([kale]);
  void controller.duplicateNodes([kale]);
  for (const expected of [['bean'], ['bean', 'kale'], ['bean', 'kale', 'kale']]) {
    await vi.waitFor(() => expect(inWork).toHaveLength(1));
    expect(copied).toEqual(expected);
    inWork.pop()!();
  }
  await vi.waitFor(() => expect(controller.operation).toBe(null));
});
