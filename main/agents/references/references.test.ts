/*
 * Tests the references that a user adds to a prompt, against real files in a fresh folder for each
 * test. One part names workspace entries through the real resolver and expects a single draft for
 * each file, or a refusal. Another aborts a pick whose dialog never answers. The rest drives the
 * attachment store through its order of calls: stage makes a private copy, claim ties it to a
 * turn, then release gives it back or finish deletes it.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { FolderEntry } from '../../windows/window-workspace-state.ts';
import { createWorkspaceResourceResolver } from '../../files/transfer/workspace-resource-resolver.ts';
import { startAgentReferences } from './agent-references.ts';
import { createAttachmentStore, type AttachmentStore } from './attachment-store.ts';
import { authorizeWorkspaceReferences } from './workspace-references.ts';

const GONE = { code: 'reference-gone' };
const MIB = 1024 * 1024;
let folder: string;
beforeEach(() => {
  // Links in the folder's own path are resolved first, so that paths built from it can equal those
  // that come back with links followed.
  folder = realpathSync(makeTestFolder());
});

/**
 * A size above the length of the content grows the file with zero bytes, so a file of 26 MiB needs
 * no buffer of that length.
 */
function write(name: string, content: string | Buffer, size?: number): string {
  const file = path.join(folder, name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, content);
  if (size !== undefined) truncateSync(file, size);
  return file;
}

test('only what lies in an open project can be named, and once', async () => {
  const rootPath = path.join(folder, 'garden');
  write('garden/beds/peas.md', 'Peas');
  write('secret.txt', 'No');
  write('garden/huge.bin', '', 26 * MIB);
  // The two links differ only in where they lead: this one out of the project, the next to a file
  // within it. The first must be refused and the second accepted.
  symlinkSync(path.join(folder, 'secret.txt'), path.join(rootPath, 'link.txt'));
  symlinkSync(path.join(rootPath, 'beds/peas.md'), path.join(rootPath, 'same.md'));
  const resolve = createWorkspaceResourceResolver({
    getWindowFolders: () => [{ path: rootPath, workspace: { id: 'garden', name: 'Garden' } } as FolderEntry],
    authorizeWorkspaceRoot: async () => rootPath,
  });
  const authorize = (...paths: string[]) =>
    authorizeWorkspaceReferences(paths, rootPath, (resource) =>
      resolve({ page: { id: 1 } } as never, resource, { legacyRoot: rootPath }),
    );

  // A relative path, an absolute one and a link all resolve to the same file, so one reference
  // comes back and the rest is empty.
  const [peas, ...others] = await authorize('beds/peas.md', path.join(rootPath, 'beds/peas.md'), 'same.md');
  expect(others).toEqual([]);
  expect(peas).toMatchObject({ draft: { relativePath: 'beds/peas.md', mime: 'text/markdown', size: 4 } });
  // The draft is genuine except that it claims to be a folder. It resolves to a file, and that
  // mismatch is answered as if the entry were gone.
  await expect(
    authorizeWorkspaceReferences([{ ...peas!.draft, entryType: 'directory' }], rootPath, () =>
      resolve({ page: { id: 1 } } as never, peas!.draft.resourceUri),
    ),
  ).rejects.toMatchObject(GONE);
  for (const refused of [
    'link.txt',
    '../secret.txt',
    path.join(folder, 'secret.txt'),
    'huge.bin',
    'none.md',
  ]) {
    // Each path is tried alone, since one refusal ends the whole call and would hide the others.
    // The second argument of expect names the path that failed.
    await expect(authorize(refused), refused).rejects.toThrow();
  }
});

test('a project closes while nobody answers its file dialog', async () => {
  // The dialog's promise never settles, so only the abort below can end the pick. Without handling
  // of the signal this test would hang until its timeout.
  const references = startAgentReferences({
    runtime: { on: () => {}, dialogs: { pick: () => new Promise(() => {}) } } as never,
    userDataPath: folder,
    windows: { getDialogOwnerWindow: () => null },
    projects: { sessions: { join: () => {} } } as never,
  });
  const closing = new AbortController();
  const operation = { signal: closing.signal, context: { rootPath: folder } } as never;
  const picked = references.pick({ entryType: 'file' } as never, operation, { page: {} } as never);
  closing.abort();
  expect(await picked).toEqual([]);
});

test('copies that a crash has left go at the start, and nobody changes one unseen', async () => {
  const left = path.join(folder, 'store/999999999-crashed/copy');
  write('store/999999999-crashed/copy/secret.txt', 'Old');
  // A folder without write permission does not let an ordinary user delete what is in it, so the
  // clean-up has to restore that permission first.
  chmodSync(left, 0o500);
  const store = createAttachmentStore(path.join(folder, 'store'));
  // The store is returned before the clean-up has to be done, hence the wait.
  await vi.waitUntil(() => !existsSync(path.dirname(left)));

  const owner = { ownerId: 1, rootPath: folder, epoch: 'draft' };
  const staged = await store.stage(owner, [{ name: 'notes.txt', bytes: Buffer.from('Peas') }]);
  const [claimed] = await store.claim(owner, staged, 's');
  // The mask keeps the permission bits and drops those that tell the kind of file.
  const modeOf = (file: string) => statSync(file).mode & 0o777;
  expect([claimed!.path, path.dirname(claimed!.path)].map(modeOf)).toEqual([0o400, 0o500]);
  store.finish('s', [claimed!.path]);
  expect(existsSync(claimed!.path)).toBe(false);
  store.close();
});

test('an attachment belongs to one draft, then to one turn, and is gone after it', async () => {
  const store: AttachmentStore = createAttachmentStore(path.join(folder, 'store'));
  const owner = { ownerId: 1, rootPath: folder, epoch: 'draft' };
  const report = write('report.pdf', '%PDF-1.4');
  const [pdf, notPicture] = await store.stage(owner, [
    { path: report },
    { name: 'photo.png', bytes: Buffer.from('no picture') },
  ]);
  expect([pdf!.mime, notPicture!.mime]).toEqual(['application/pdf', 'application/octet-stream']);
  // The claims below must work from the store's own copy, as the source no longer exists.
  rmSync(report);

  await expect(store.claim({ ...owner, ownerId: 2 }, [pdf!], 's')).rejects.toMatchObject(GONE);
  // Here the id belongs to one attachment and everything else to the other; both are staged, yet
  // the mixture is refused.
  await expect(store.claim(owner, [{ ...pdf!, id: notPicture!.id }], 's')).rejects.toMatchObject(GONE);
  const [claimed] = await store.claim(owner, [pdf!], 's');
  // One attachment already taken fails the whole claim. The other must stay free, which the claim
  // of both after the release proves.
  await expect(store.claim(owner, [notPicture!, pdf!], 's')).rejects.toMatchObject(GONE);
  expect(store.revoke(owner, [pdf!.token!])).toBe(0);

  store.release('s', [claimed!.path]); // the agent has refused the prompt
  await store.claim(owner, [pdf!, notPicture!], 's');
  store.finish('s', [claimed!.path]);
  // Without paths, release gives back whatever the turn still holds: the second attachment, since
  // the PDF was finished just before.
  store.release('s');
  await expect(store.claim(owner, [pdf!], 's')).rejects.toMatchObject(GONE);

  const [changed] = await store.claim(owner, [notPicture!], 's');
  store.release('s');
  // The copy is read-only, so the test must make it writable before it can alter it.
  chmodSync(changed!.path, 0o600);
  writeFileSync(changed!.path, 'another one');
  await expect(store.claim(owner, [notPicture!], 's')).rejects.toMatchObject(GONE);

  const large = write('large.bin', '', 20 * MIB);
  await store.stage(owner, [{ path: large }]);
  // One file of 20 MiB fits, but two make 40 MiB, which is over the total for a draft. Closing the
  // project frees that room, so the same file fits again.
  await expect(store.stage(owner, [{ path: large }])).rejects.toMatchObject({ code: 'reference-total-size' });
  store.closeProject(1, folder);
  await store.stage(owner, [{ path: large }]);
  store.close();
});
