/*
 * Checks the text that a drag carries and the rules for where it may land. Entries are serialized
 * and parsed again, recovered through an index of known paths, and tried against target folders
 * and pointer positions.
 */
import { expect, test } from 'vitest';
import type { DataNode } from '../../core/data-node.ts';
import { createWorkspaceResourceUri, createWorkspaceRootUri } from '../../core/resource-uri.ts';
import {
  getExplorerDropIntent,
  isValidMoveTargetForNodes,
  recoverDraggedNodes,
} from './explorer-drop-rules.ts';
import { parseExplorerReferenceDrag, serializeExplorerReferenceDrag } from './explorer-reference-drag.ts';

const root = createWorkspaceRootUri('garden');
const node = (path: string, type: DataNode['type'] = 'text'): DataNode => ({
  id: path,
  path,
  name: path,
  type,
});
const qualified = (path: string): DataNode => ({
  ...node(path),
  resourceUri: createWorkspaceResourceUri(root, path),
});

// Version 2 needs a resource URI on each entry. One plain entry among them brings the whole
// payload down to version 1.
test('a payload names all entries in one way, and survives only whole', () => {
  const read = (nodes: readonly DataNode[]) =>
    parseExplorerReferenceDrag(serializeExplorerReferenceDrag('w', nodes));
  expect(read([qualified('a'), qualified('b')])).toMatchObject({ version: 2 });
  expect(read([qualified('a'), node('b', 'folder')])).toMatchObject({
    version: 1,
    entries: [{ path: 'a' }, { path: 'b', entryType: 'directory' }],
  });
  expect(read([])).toBeNull();
  const payload = JSON.parse(serializeExplorerReferenceDrag('w', [node('a'), node('b')]));
  // Only the second entry is damaged, yet nothing is read. "folder" is a node type; the payload
  // says "directory".
  for (const damage of [{ path: 7 }, { name: '' }, { entryType: 'folder' }]) {
    const entries = [payload.entries[0], { ...payload.entries[1], ...damage }];
    expect(parseExplorerReferenceDrag(JSON.stringify({ ...payload, entries }))).toBeNull();
  }
});

// A payload filled to the limit is refused, since entries may have been left out; moving just a
// part would split the selection. The same goes for one unknown path, and for another workspace.
test('a drag that was cut short, or knows other entries, moves nothing', () => {
  const nodes = Array.from({ length: 33 }, (_, index) => node(`n${index}`));
  const index = new Map(nodes.map((each) => [each.path, each]));
  const recover = (dragged: readonly DataNode[], workspaceId = 'w') =>
    recoverDraggedNodes(serializeExplorerReferenceDrag('w', dragged), workspaceId, index).length;
  expect(recover(nodes.slice(0, 3))).toBe(3);
  expect(recover(nodes)).toBe(0);
  expect(recover([nodes[0]!, node('elsewhere')])).toBe(0);
  expect(recover(nodes.slice(0, 3), 'other')).toBe(0);
});

test('an entry goes neither into itself nor to where it is', () => {
  // Null is the top level, so "a" is already there, while "a/b" can move up to it.
  const valid = (path: string, target: string | null) => isValidMoveTargetForNodes([node(path)], target);
  expect(valid('a/b', null)).toBe(true);
  expect(valid('a', null)).toBe(false);
  expect(valid('a/b', 'a')).toBe(false);
  expect(valid('a', 'a')).toBe(false);
  expect(valid('a', 'a/b/c')).toBe(false);
  // The row spans 0 to 100, and its lower 34 percent lies beside the folder: 60 is above the line
  // at 66 and lands inside, 70 lands in the parent. A file has no inside, so even 10 gives the
  // parent.
  const row = { bottom: 100, height: 100 };
  expect(getExplorerDropIntent(node('x/a', 'folder'), row, 60).targetFolderPath).toBe('x/a');
  expect(getExplorerDropIntent(node('x/a', 'folder'), row, 70).targetFolderPath).toBe('x');
  expect(getExplorerDropIntent(node('x/a'), row, 10)).toEqual({ targetFolderPath: 'x', mode: 'parent' });
});
