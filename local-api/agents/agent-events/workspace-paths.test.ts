/*
 * Checks how paths are shortened to their place in the project, first alone, then throughout an
 * activity event, and last in a request for approval, where real folders and a link are needed.
 */
import { symlinkSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import { eventsOfTurn } from './agent-event.ts';
import { withWorkspacePaths, workspacePathOf } from './workspace-paths.ts';

// The rules are passed in, so the Windows rows run on any system. "..cache" is inside because only
// ".." itself or a leading "../" leads out; between drives the relative path stays absolute, which
// also counts as outside.
test.each([
  [posix, '/ws', '/ws/src/a.md', 'src/a.md'],
  [posix, '/ws', '/ws/../ws/b', 'b'],
  [posix, '/ws', '..cache', '..cache'],
  [posix, '/ws', '/ws', null],
  [posix, '/ws', '../x', null],
  [posix, '/ws', 'https://x', null],
  [win32, 'C:\\ws', 'C:\\ws\\src\\a.md', 'src/a.md'],
  [win32, 'C:\\ws', 'D:\\a.md', null],
])('in %#: %s, the path %s is %s', (rules, root, path, expected) => {
  expect(workspacePathOf(root, path, rules)).toBe(expected);
});

test('a conversation names files by their place in the project, and outside ones by their name unless they change', () => {
  const change = { blocks: [], text: '' };
  // The "$&" in the file name shows that names are put in literally: as a replacement pattern it
  // would bring back the whole match and give "/ws/$&.md.md".
  const event = eventsOfTurn('t')('activity.updated', {
    kind: 'tool',
    status: 'running',
    path: '/etc/hosts',
    label: 'Read /etc/hosts and /ws/$&.md',
    input: { path: '/ws/$&.md', depth: 1 },
    changes: [
      { path: '/tmp/x', ...change },
      { path: 'a.md', ...change },
    ],
  });
  expect(withWorkspacePaths(event, '/ws', posix).payload).toMatchObject({
    path: null,
    label: 'Read hosts and $&.md',
    input: { path: '$&.md', depth: 1 },
    changes: [{ path: '/tmp/x' }, { path: 'a.md' }],
  });
});

test('a question about a file says where a link of the project leads', () => {
  const outside = makeTestFolder();
  const root = makeTestFolder();
  symlinkSync(`${outside}/.profile`, `${root}/notes.md`);
  const request = { requestId: 'r', kind: 'file-change', title: '', availableDecisions: [] } as const;
  // One request can hold several paths, one on each line; each is resolved by itself, so only the
  // link gets an arrow.
  const asked = { ...request, path: `${root}/notes.md\n${root}/plan.md` };
  expect(withWorkspacePaths(eventsOfTurn('t')('approval.requested', asked), root).payload).toMatchObject({
    path: `notes.md → ${outside}/.profile\nplan.md`,
  });
});
