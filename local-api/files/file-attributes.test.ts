/*
 * Saves and copies real files that carry extended attributes, then reads these back through the
 * system's own calls. One file has a tag and an access list, the other has neither, and the folder
 * has a default list that must not reach the second one. Where the attributes cannot be set, the
 * test is skipped.
 */
import { statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { copyWorkspaceEntry } from '../workspace/copy-entries.ts';
import { writeWorkspaceTextFile } from '../workspace/workspace-saves.ts';
import { loadSystemCalls } from './system-calls.ts';

const system = await loadSystemCalls((library) => ({
  get: library.func('long getxattr(str path, str name, void *value, size_t size)'),
  set: library.func('int setxattr(str path, str name, void *value, size_t size, int flags)'),
}));

function read(file: string, name: string): Buffer | null {
  const value = Buffer.alloc(1000);
  // A negative length means failure, such as an attribute that isn't there. `system` is set by
  // now, as the test reads only after its attributes could be written.
  const length = Number(system!.get(file, name, value, value.length));
  return length < 0 ? null : value.subarray(0, length);
}

/** Lets the owner and one more user read and write; the group may not even read. */
function accessListFor(user: number): Buffer {
  // Stands in the id field of entries that name no particular user.
  const nobody = 0xff_ff_ff_ff;
  const [owner, named, group, most, others] = [1, 2, 4, 16, 32];
  const entries = [
    [owner, 6, nobody],
    [named, 6, user],
    [group, 0, nobody],
    [most, 6, nobody],
    [others, 0, nobody],
  ] as const;
  // Four bytes for the version, then eight for each entry: tag, permissions and id at offsets 0, 2
  // and 4. Five entries make 44 bytes.
  const list = Buffer.alloc(4 + 8 * entries.length);
  list.writeUInt32LE(2);
  for (const [index, [tag, permissions, id]] of entries.entries()) {
    list.writeUInt16LE(tag, 4 + 8 * index);
    list.writeUInt16LE(permissions, 6 + 8 * index);
    list.writeUInt32LE(id, 8 + 8 * index);
  }
  return list;
}

test('a saved or copied file keeps its tags, and nobody else may use it than before', async ({ skip }) => {
  const root = makeTestFolder();
  const at = (name: string) => path.join(root, name);
  const set = (file: string, name: string, value: Buffer) =>
    system?.set(file, name, value, value.length, 0) === 0;
  // Both files must exist before the folder gets its default list, or they would inherit it and
  // `private.md` would not start without one.
  for (const name of ['shared.md', 'private.md']) writeFileSync(at(name), 'old', { mode: 0o640 });
  const list = accessListFor(1234);
  const isSupported =
    set(at('shared.md'), 'user.xdg.tags', Buffer.from('garden')) &&
    set(at('shared.md'), 'system.posix_acl_access', list) &&
    set(root, 'system.posix_acl_default', accessListFor(5678)); // which new files get
  if (!isSupported) skip('The disk or the system attaches nothing to files.');

  for (const name of ['shared.md', 'private.md']) await writeWorkspaceTextFile(root, name, 'new');
  await copyWorkspaceEntry(root, { fromPath: 'shared.md' });
  for (const name of ['shared.md', 'shared copy.md']) {
    expect(read(at(name), 'user.xdg.tags')?.toString()).toBe('garden');
    expect(read(at(name), 'system.posix_acl_access')).toEqual(list);
  }
  // A list here would be the folder's default, letting in user 5678.
  expect(read(at('private.md'), 'system.posix_acl_access')).toBeNull();
  expect(statSync(at('private.md')).mode & 0o777).toBe(0o640);
});
