/*
 * Checks which entry a project opens with, using a fake port over two folders and an intent that
 * points at the second.
 */
import { expect, test } from 'vitest';
import type { DataNode } from '#ui/core/data-node.ts';
import type { WorkspaceFolder } from '#ui/core/workbench-workspace.ts';
import type { WorkspaceOpenIntent } from '../projects/window-workspaces.ts';
import { resolveWorkspaceOpenTarget } from './workspace-open-target.ts';

const folder = (name: string) =>
  ({ uri: `marrovek-local://workspace/${name}`, workspace: { path: `/${name}` } }) as WorkspaceFolder;

/** Names that end in "/" are folders. */
async function open(
  names: readonly string[],
  preferredOpenPath?: string,
  kind: WorkspaceOpenIntent['kind'] = 'opened',
): Promise<string | undefined> {
  const describe = (name: string): DataNode => ({
    id: name,
    path: name,
    name,
    type: name.endsWith('/') ? 'folder' : 'file',
  });
  const port = {
    // Other folders hold just "other.md", so that name in a result shows that the search went on
    // past "one".
    listChildren: async (uri: string | null) =>
      uri?.endsWith('/one') ? names.map(describe) : [describe('other.md')],
    async resolveNode(uri: string) {
      // The slash is only a marker in these tests, so "docs" finds "docs/".
      const name = names.find((known) => uri.endsWith(`/one/${known.replace('/', '')}`));
      return name === undefined ? null : describe(name);
    },
  };
  const intent = {
    id: '1',
    kind,
    workspacePath: '/one',
    ...(preferredOpenPath && { preferredOpenPath }),
  } as const;
  // "two" comes first, so the intent's path has to pick the folder, not the order.
  return (await resolveWorkspaceOpenTarget(port, [folder('two'), folder('one')], intent))?.name;
}

// "readme.en.md" has two suffixes and gets no special rank, so "README.md" wins. "notes2.md"
// precedes "notes10.md" because numbers are compared as numbers.
test.each([
  ['Getting Started.md', ['INDEX.md', 'README.md', 'Getting Started.md']],
  ['README.md', ['a.md', 'readme.en.md', 'INDEX.md', 'README.md']],
  ['notes2.md', ['notes10.md', 'notes2.md', 'docs/']],
  ['other.md', ['docs/']],
])('a project opens with %s of %j', async (expected, names) => {
  expect(await open(names)).toBe(expected);
});

test('a project opens with the wanted document, if it is one', async () => {
  expect(await open(['a.md', 'b.md', 'docs/'], 'b.md')).toBe('b.md');
  // "docs" exists but is no document, so the usual choice applies.
  expect(await open(['a.md', 'b.md', 'docs/'], 'docs')).toBe('a.md');
  await expect(open(['a.md'], '../secret.md')).rejects.toThrow('traversal');
});

test('whoever asks for an entry of a project that is open gets that one or none', async () => {
  // With the kind "document", a folder is an acceptable answer too.
  expect(await open(['a.md', 'docs/'], 'docs', 'document')).toBe('docs/');
  await expect(open(['a.md'], 'gone.md', 'document')).rejects.toThrow('gone.md');
});
